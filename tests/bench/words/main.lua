local words = {}
for i = 0, 4999 do words[#words + 1] = "word" .. (i * 7919 % 5000) end
local counts, found = {}, 0
for _ = 1, 200 do
  for _, word in ipairs(words) do
    if not counts[word] then found = found + 1 end
    counts[word] = (counts[word] or 0) + 1
  end
end
local squares, size, seed = {}, 0, 1
for _ = 1, 1000000 do
  seed = (seed * 1103515245 + 12345) % 2147483648
  if not squares[seed % 100000] then size = size + 1 end
  squares[seed % 100000] = seed
end
print(found .. " " .. counts["word17"] .. " " .. size)
