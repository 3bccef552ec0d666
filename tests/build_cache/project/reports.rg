from orders import Order
from titles import Texts

Report:
    text(orders=[Order]) -> string:
        lines = [string]
        for order in orders:
            lines.push(Texts.title(order.line()))
        return f"{lines}"
