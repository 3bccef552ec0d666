local letters, pieces, seed = "etaoinshrdlu", {}, 1
for i = 0, 399999 do
  seed = (seed * 1103515245 + 12345) % 2147483648
  local number = seed // 65536 % 5000
  number = number * number // 5000
  while number > 0 do
    pieces[#pieces + 1] = letters:sub(number % 12 + 1, number % 12 + 1)
    number = number // 12
  end
  pieces[#pieces + 1] = i % 10 == 9 and "\n" or " "
end
local text = table.concat(pieces)
local counts = {}
for _ = 1, 10 do
  local from = 1
  while true do
    local to = text:find("[ \n]", from)
    local word = text:sub(from, (to or 0) - 1)
    counts[word] = (counts[word] or 0) + 1
    if not to then break end
    from = to + 1
  end
end
local size, most, total = 0, 0, 0
for word, count in pairs(counts) do
  size, most, total = size + 1, math.max(most, count), total + count * #word
end
print(size, most, total)
