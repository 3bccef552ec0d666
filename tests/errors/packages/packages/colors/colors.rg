package colors "0.3"
