local function count(limit)
  local composite = {}
  for i = 0, limit do composite[i] = false end
  local found = 0
  for number = 2, limit do
    if not composite[number] then
      found = found + 1
      local multiple = number * number
      while multiple <= limit do
        composite[multiple] = true
        multiple = multiple + number
      end
    end
  end
  return found
end
local total = 0
for _ = 1, 5 do total = total + count(2000000) end
print(total)
