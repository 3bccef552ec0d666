local function newMatrix(size, factor)
  local cells = {}
  for i = 0, size * size - 1 do cells[i + 1] = i % 7 * factor end
  return cells
end
local function multiplied(a, b, size)
  local product = {}
  for row = 0, size - 1 do
    for column = 1, size do
      local sum = 0.0
      for i = 0, size - 1 do sum = sum + a[row * size + i + 1] * b[i * size + column] end
      product[row * size + column] = sum
    end
  end
  return product
end
local size = 800
local product, trace = multiplied(newMatrix(size, 0.5), newMatrix(size, 0.25), size), 0.0
for i = 0, size - 1 do trace = trace + product[i * size + i + 1] end
print(trace)
