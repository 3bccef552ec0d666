<<<<<<< HEAD
import shapes  # error: the import 'shapes' is never used
import tools.files
import tools.files as disk  # error: the import 'tools.files' is never used
import tools.numbers  # error: the import 'tools.numbers' is never used
import shapes as form  # error: the import 'shapes' is never used
from shapes import Circle, Square, Missing  # error: the import 'Circle' is never used  # error: the import 'Square' is never used  # error: the module shapes has no 'Missing'
from shapes import Circle as Round, Line as Main  # error: the name 'Main' is already taken
from shapes import Line  # error: the name 'Line' is already taken
from tools.numbers import Sum as Total, Sum as Total  # error: the import 'Total' is never used  # error: the import 'Total' is never used

Line:
    x = 0

Main:
    init(args=[string]):
        print(args, files.Reader.size, Round().radius, Line().x)
=======
# Imports that lead nowhere, or back.

import missing  # error: there is no module named 'missing'
import tools.missing  # error: there is no module named 'tools.missing'
import .tools  # error: '.tools' must not begin with a '.': names of modules count from the directory of the main file or package
import std.files  # error: 'std.files' belongs to the library and cannot be imported
import core  # error: 'core' belongs to the library and cannot be imported
import files  # error: 'files' can mean the module of the library or files.rg
import first
import main  # error: importing 'main' closes a ring of modules that import each other
import geometry.points  # error: 'geometry.points' is inside the package 'geometry', which is imported as a whole
import empty  # error: the package 'empty' in packages/empty/ has no root file
from tools.points import Point
import tools.points as points

Main:
    init(args=[string]):
        pass
>>>>>>> main
