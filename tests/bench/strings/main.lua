local total = 0
for round = 0, 59 do
  local parts = {}
  for i = 0, 99999 do
    parts[#parts + 1] = "item "
    parts[#parts + 1] = tostring(i + round)
    parts[#parts + 1] = ","
  end
  local text = table.concat(parts)
  total = total + #text
  local count, start = 1, 1
  local pieces = {}
  while true do
    local place = string.find(text, ",", start, true)
    if not place then break end
    pieces[#pieces + 1] = string.sub(text, start, place - 1)
    start = place + 1
  end
  total = total + #pieces + 1
end
print(total)
