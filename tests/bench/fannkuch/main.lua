local size = 10
local order, cards, counts = {}, {}, {}
for i = 0, size - 1 do order[i], counts[i] = i, 0 end
local function countTurns()
  local turns, first = 0, cards[0]
  while first ~= 0 do
    local low, high = 0, first
    while low < high do
      cards[low], cards[high] = cards[high], cards[low]
      low, high = low + 1, high - 1
    end
    turns, first = turns + 1, cards[0]
  end
  return turns
end
local most, sum, number, left = 0, 0, 0, size
while true do
  while left ~= 1 do
    counts[left - 1] = left
    left = left - 1
  end
  for i = 0, size - 1 do cards[i] = order[i] end
  local turns = countTurns()
  most = math.max(most, turns)
  sum = sum + (number % 2 == 0 and turns or -turns)
  while true do
    if left == size then
      print(sum, most)
      return
    end
    local first = order[0]
    for i = 0, left - 1 do order[i] = order[i + 1] end
    order[left] = first
    counts[left] = counts[left] - 1
    if counts[left] > 0 then break end
    left = left + 1
  end
  number = number + 1
end
