// Lo que la Revisión, el cierre y la liquidación agregan a las hojas del motor.
