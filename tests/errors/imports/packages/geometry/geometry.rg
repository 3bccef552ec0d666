import points
