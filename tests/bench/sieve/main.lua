local function countPrimes(limit)
  local crossed = {}
  for i = 1, limit do crossed[i] = false end
  local count = 0
  for number = 2, limit - 1 do
    if not crossed[number] then
      count = count + 1
      for multiple = number * number, limit - 1, number do crossed[multiple] = true end
    end
  end
  return count
end
local total = 0
for _ = 1, 12 do total = total + countPrimes(10000000) end
print(total)
