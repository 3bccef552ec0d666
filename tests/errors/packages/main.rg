package tour "1.x"  # error: "1.x" is no version: a version is written "1.2", with one to three numbers
requires plain "1.0"
requires shapes "1.2"
requires renamed "1"
requires fonts "2"  # error: the package 'fonts' is listed, but never imported
requires covers "1"  # error: the package 'covers' is listed, but never imported  # note: covers.rg hides packages/covers/; rename the file to import the package
requires shapes "1.3"  # error: the package 'shapes' is listed twice
requires nowhere "1"

import nowhere  # error: there is no module named 'nowhere'
import covers
import plain  # error: the package 'tour' requires plain "1.0", but packages/plain/plain.rg names no version
import shapes  # error: the package 'tour' requires shapes "1.2", but packages/shapes holds shapes "1.1.9"
import renamed
import colors  # error: the package 'tour' imports 'colors', but does not list it

Main:
    init(args=[string]):
        pass
