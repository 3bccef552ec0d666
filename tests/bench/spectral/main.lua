local size = 1000
local function cell(row, column)
  return 1.0 / ((row + column) * (row + column + 1) // 2 + row + 1)
end
local function multiply(from, to)
  for row = 0, size - 1 do
    local sum = 0.0
    for column = 0, size - 1 do sum = sum + cell(row, column) * from[column] end
    to[row] = sum
  end
end
local function multiplyTransposed(from, to)
  for row = 0, size - 1 do
    local sum = 0.0
    for column = 0, size - 1 do sum = sum + cell(column, row) * from[column] end
    to[row] = sum
  end
end
local function multiplyTwice(from, to)
  local between = {}
  multiply(from, between)
  multiplyTransposed(between, to)
end
local u, v = {}, {}
for i = 0, size - 1 do u[i], v[i] = 1.0, 0.0 end
for _ = 1, 30 do
  multiplyTwice(u, v)
  multiplyTwice(v, u)
end
local product, square = 0.0, 0.0
for i = 0, size - 1 do
  product, square = product + u[i] * v[i], square + v[i] * v[i]
end
print(math.sqrt(product / square))
