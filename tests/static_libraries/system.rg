# Libraries that come with the system: a database, a compressor, and one for pictures that needs it.

foreign Database("/usr/lib/x86_64-linux-gnu/libsqlite3.a", prefix="sqlite3_"):
    handle Connection
    handle Statement

    open(path=string, connection=out(Connection)) -> i32
    exec(connection=Connection, text=string, visit=word, data=word, message=word) -> i32
    prepare_v2(connection=Connection, text=string, length=i32, statement=out(Statement), rest=word) -> i32
    step(statement=Statement) -> i32
    column_double(statement=Statement, column=i32) -> float
    column_text(statement=Statement, column=i32) -> null(string)
    finalize(statement=Statement) -> i32
    close(connection=Connection) -> i32
    errmsg(connection=Connection) -> string

foreign Pictures("/usr/lib/x86_64-linux-gnu/libpng16.a", prefix="png_"):
    handle Reader
    create_read_struct(version=string, data=word, on_error=word, on_warning=word) -> Reader
    get_libpng_ver(reader=Reader) -> string

foreign Compressor("/usr/lib/x86_64-linux-gnu/libz.a"):
    version() -> string = "zlibVersion"
    compress(to=[u8], size=inout(uword), data=[u8], length=uword) -> i32
    uncompress(to=[u8], size=inout(uword), data=[u8], length=uword) -> i32
    crc32(start=uword, bytes=[u8], length=u32) -> uword

Main:
    init(args=[string]):
        connection = Database.open(args[0]).connection
        print(Database.exec(connection, "create table t(a, b); insert into t values (1.5, 'one'), (2.5, 'two'), (sqrt(16), upper('three'));", 0, 0, 0))
        query = Database.prepare_v2(connection, "select sum(a), group_concat(b, '+') from t where b like '%o%' union select 1, strftime('%Y', 0, 'unixepoch') order by 1", -1, 0)
        while Database.step(query.statement) == 100:
            print(Database.column_double(query.statement, 0), Database.column_text(query.statement, 1))
        Database.finalize(query.statement)
        Database.exec(connection, "select nothing", 0, 0, 0)
        print(Database.errmsg(connection), Database.close(connection))

        data = [u8(0)]
        packed = [u8(0)]
        back = [u8(0)]
        for i in range(1, 50000):
            data.push(u8(i % 7 * 3))
            packed.push(u8(0))
            back.push(u8(0))
        result = Compressor.compress(packed, 50000, data, length(data))
        undone = Compressor.uncompress(back, 50000, packed, result.size)
        print(result.size < 1000, undone.result, undone.size, back == data, Compressor.crc32(0, data, 50000) == Compressor.crc32(0, back, 50000))
        print(Compressor.version() != "", Pictures.get_libpng_ver(Pictures.create_read_struct("1.6.0", 0, 0, 0)) != "")
