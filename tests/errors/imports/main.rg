# Imports that lead nowhere, or back.

import missing  # error: there is no module named 'missing'
from tools import points  # error: there is no module named 'tools' # note: it is a folder; its modules are imported as in 'import tools.points'
import tools.missing  # error: there is no module named 'tools.missing'
import calls  # error: there is no module named 'calls' # note: it is in the folder above; the main file stands beside its modules and beside packages/
import .tools  # error: '.tools' must not begin with a '.': names of modules count from the directory of the main file or package
import std.files  # error: 'std.files' belongs to the library and cannot be imported
import core  # error: 'core' belongs to the library and cannot be imported
import files  # error: 'files' can mean the module of the library or files.rg
import first
import main  # error: importing 'main' closes a ring of modules that import each other
import geometry.points  # error: 'geometry.points' is inside the package 'geometry', which is imported as a whole
from packages.geometry.points import Point as Corner  # error: 'packages.geometry.points' is inside the package 'geometry', which is imported as a whole
import packages.geometry  # error: there is no module named 'packages.geometry'  # note: 'geometry' is a package: write 'import geometry'
import ring
import empty  # error: the package 'empty' in packages/empty/ has no root file
from tools.points import Point
import tools.points as points

Main:
    init(args=[string]):
        pass
