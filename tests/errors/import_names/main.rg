import shapes  # error: the import 'shapes' is never used
import tools.files
import tools.files as disk  # error: the import 'tools.files' is never used
import tools.numbers  # error: the import 'tools.numbers' is never used
import shapes as form  # error: the import 'shapes' is never used
import shapes as round
from shapes import Circle, Square, Missing  # error: the import 'Circle' is never used  # error: the import 'Square' is never used  # error: the module shapes has no 'Missing'
from shapes import Circle as Round, Line as Main  # error: the name 'Main' is already taken
from shapes import Line  # error: the name 'Line' is already taken
from tools.numbers import Sum as Round  # error: the name 'Round' is already taken  # note: 'Round' is declared in line 1 of shapes.rg  # note: write 'as' and another name behind the import
from tools.numbers import Sum as Total, Sum as Total  # error: the import 'Total' is never used  # error: the import 'Total' is never used

from texts import Date  # error: the module texts has no 'Date' # note: the module time has it

Line:
    x = 0

Main:
    init(args=[string]):
        print(args, files.Reader.size, Round().radius, Line().x)
        round.Brush().paint("red", "red")  # error: argument 'colour' (Colour) must be i32, not string # error: argument 'edge' (Colour) must be i32, not string
        lines = [&Line()]
        lines.push(round.Line())  # error: the argument of push must be &Line, not Line  # note: the second is declared in line 7 of shapes.rg
        print(Line() == round.Line())  # error: the operator '==' does not take Line and Line  # note: the first is declared in line 15  # note: the second is declared in line 7 of shapes.rg
        print(tools.files.Reader.size)  # error: undeclared name 'tools' # note: write files in place of tools.files
