# Counts the positions that a chess game can reach (perft), a hard test of a move generator.

enum Piece:
    none
    pawn
    knight
    bishop
    rook
    queen
    king

Move:
    origin = 0
    to = 0
    promotion = Piece.none
    special = false

    init(origin=int, to=int, promotion=Piece.none, special=false):
        self.origin = origin
        self.to = to
        self.promotion = promotion
        self.special = special

    name(square=int) -> string:
        return f"{"abcdefgh"[square % 8]}{square / 8 + 1}"

    to_text() -> string:
        return self.name(self.origin) + self.name(self.to) + to_text("  nbrq"[int(self.promotion)]).trim()

# White pieces are positive, black ones negative.
Board:
    squares = [i32; 64]
    white = true
    castling = [true, true, true, true; 4]
    passant = -1
    kings = [0; 2]

    init(fen=string):
        parts = fen.split(" ")
        row = 7
        column = 0
        for c in parts[0]:
            if c == char("/"):
                row -= 1
                column = 0
            elif digit := to_text(c).to_int():
                column += digit
            else:
                piece = i32(" pnbrqk".find(to_text(c).lower()).or_fail("unknown piece"))
                if to_text(c).upper() != to_text(c):
                    piece = -piece
                self.squares[row * 8 + column] = piece
                if abs(piece) == Piece.king:
                    self.kings[0 if piece > 0 else 1] = row * 8 + column
                column += 1
        self.white = parts[1] == "w"
        for i, letter in ["K", "Q", "k", "q"].indexed():
            self.castling[i] = letter in parts[2]
        if parts[3] != "-":
            self.passant = int(parts[3][0]) - int(char("a")) + (int(parts[3][1]) - int(char("1"))) * 8

    step(square=int, dx=int, dy=int) -> int:
        column = square % 8 + dx
        row = square / 8 + dy
        if column < 0 or column > 7 or row < 0 or row > 7:
            return -1
        return row * 8 + column

    attacked(square=int, by_white=bool) -> bool:
        sign = i32(1) if by_white else i32(-1)
        forward = -1 if by_white else 1
        for dx in [-1, 1]:
            at = self.step(square, dx, forward)
            if at >= 0 and self.squares[at] == Piece.pawn * sign:
                return true
        for jump in [(1, 2), (2, 1), (-1, 2), (-2, 1), (1, -2), (2, -1), (-1, -2), (-2, -1)]:
            at = self.step(square, jump[0], jump[1])
            if at >= 0 and self.squares[at] == Piece.knight * sign:
                return true
        for dx in range(-1, 2):
            for dy in range(-1, 2):
                if dx == 0 and dy == 0:
                    continue
                at = self.step(square, dx, dy)
                distance = 1
                while at >= 0:
                    piece = self.squares[at] * sign
                    if piece != 0:
                        if piece == Piece.queen or piece == Piece.king and distance == 1:
                            return true
                        if piece == (Piece.rook if dx == 0 or dy == 0 else Piece.bishop):
                            return true
                        break
                    at = self.step(at, dx, dy)
                    distance += 1
        return false

    moves() -> [Move]:
        result = [Move]
        sign = i32(1) if self.white else i32(-1)
        for square in range(64):
            piece = self.squares[square] * sign
            match piece:
                case Piece.pawn:
                    self.pawn_moves(square, result)
                case Piece.knight:
                    for jump in [(1, 2), (2, 1), (-1, 2), (-2, 1), (1, -2), (2, -1), (-1, -2), (-2, -1)]:
                        at = self.step(square, jump[0], jump[1])
                        if at >= 0 and self.squares[at] * sign <= 0:
                            result.push(Move(square, at))
                case Piece.bishop..Piece.king:
                    for dx in range(-1, 2):
                        for dy in range(-1, 2):
                            straight = dx == 0 or dy == 0
                            if dx == 0 and dy == 0 or piece == Piece.bishop and straight or piece == Piece.rook and not straight:
                                continue
                            at = self.step(square, dx, dy)
                            while at >= 0 and self.squares[at] * sign <= 0:
                                result.push(Move(square, at))
                                if self.squares[at] != 0 or piece == Piece.king:
                                    break
                                at = self.step(at, dx, dy)
        self.castle_moves(result)
        return result

    pawn_moves(square=int, result=[Move]):
        forward = 1 if self.white else -1
        sign = i32(forward)
        last = 7 if self.white else 0
        at = self.step(square, 0, forward)
        if self.squares[at] == 0:
            self.add_pawn(square, at, last, result)
            far = at + 8 * forward
            if square / 8 == (1 if self.white else 6) and self.squares[far] == 0:
                result.push(Move(square, far, special=true))
        for dx in [-1, 1]:
            at = self.step(square, dx, forward)
            if at >= 0:
                if self.squares[at] * sign < 0:
                    self.add_pawn(square, at, last, result)
                elif at == self.passant:
                    result.push(Move(square, at, special=true))

    add_pawn(square=int, at=int, last=int, result=[Move]):
        if at / 8 != last:
            result.push(Move(square, at))
            return
        for promotion in Piece:
            if promotion > Piece.pawn and promotion < Piece.king:
                result.push(Move(square, at, promotion))

    castle_moves(result=[Move]):
        side = 0 if self.white else 1
        king = 4 + 56 * side
        if not self.castling[side * 2] and not self.castling[side * 2 + 1] or self.attacked(king, not self.white):
            return
        if self.castling[side * 2] and self.squares[king + 1] == 0 and self.squares[king + 2] == 0:
            if not self.attacked(king + 1, not self.white):
                result.push(Move(king, king + 2, special=true))
        if self.castling[side * 2 + 1] and self.squares[king - 1] == 0 and self.squares[king - 2] == 0 and self.squares[king - 3] == 0:
            if not self.attacked(king - 1, not self.white):
                result.push(Move(king, king - 2, special=true))

    # The board after a move; a copy, because records are values.
    after(move=Move) -> Board:
        next = self
        next.play(move)
        return next

    play(move=Move):
        piece = self.squares[move.origin]
        forward = 8 if self.white else -8
        self.squares[move.origin] = 0
        self.squares[move.to] = piece
        if move.promotion != Piece.none:
            self.squares[move.to] = move.promotion if self.white else -move.promotion
        if move.special and abs(piece) == Piece.pawn and move.to == self.passant:
            self.squares[move.to - forward] = 0
        self.passant = -1
        if abs(piece) == Piece.pawn and move.special and abs(move.to - move.origin) == 16:
            self.passant = move.origin + forward
        if abs(piece) == Piece.king:
            self.kings[0 if self.white else 1] = move.to
            if move.special:
                rook = move.to + 1 if move.to > move.origin else move.to - 2
                self.squares[(move.origin + move.to) / 2] = self.squares[rook]
                self.squares[rook] = 0
        for i, corner in [7, 0, 63, 56].indexed():
            home = 4 if i < 2 else 60
            if move.origin == corner or move.to == corner or move.origin == home:
                self.castling[i] = false
        self.white = not self.white

    left_in_check() -> bool:
        return self.attacked(self.kings[1 if self.white else 0], self.white)

    count(depth=int) -> int:
        if depth == 0:
            return 1
        total = 0
        for move in self.moves():
            next = self.after(move)
            if not next.left_in_check():
                total += next.count(depth - 1)
        return total

    divide(depth=int) -> [string: int]:
        result = [string: int]
        for move in self.moves():
            next = self.after(move)
            if not next.left_in_check():
                result[to_text(move)] = next.count(depth - 1)
        return result

Main:
    init(args=[string]):
        start = "rnbqkbnr/pppppppp/8/8/8/8/PPPPPPPP/RNBQKBNR w KQkq - 0 1"
        print(Board(start).divide(2))
        positions = [
            (start, 3, 8902),
            ("r3k2r/p1ppqpb1/bn2pnp1/3PN3/1p2P3/2N2Q1p/PPPBBPPP/R3K2R w KQkq - 0 1", 3, 97862),
            ("8/2p5/3p4/KP5r/1R3p1k/8/4P1P1/8 w - - 0 1", 4, 43238),
            ("r3k2r/Pppp1ppp/1b3nbN/nP6/BBP1P3/q4N2/Pp1P2PP/R2Q1RK1 w kq - 0 1", 3, 9467),
            ("rnbq1k1r/pp1Pbppp/2p5/8/2B5/8/PPP1NnPP/RNBQK2R w KQ - 1 8", 3, 62379),
        ]
        for position in positions:
            fen, depth, known = position
            found = Board(fen).count(depth)
            print(found, "right" if found == known else f"wrong, should be {known}")
