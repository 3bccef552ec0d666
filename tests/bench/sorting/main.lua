local total, seed = 0, 1
for _ = 1, 25 do
  local numbers = {}
  for i = 1, 200000 do
    seed = (seed * 1103515245 + 12345) % 2147483648
    numbers[i] = seed
  end
  table.sort(numbers)
  total = total + numbers[1001]
end
local names = {}
for i = 1, 300000 do
  seed = (seed * 1103515245 + 12345) % 2147483648
  names[i] = "name " .. seed
end
table.sort(names)
print(total .. " " .. names[501])
