local function grow(depth)
  if depth == 0 then return {} end
  return {grow(depth - 1), grow(depth - 1)}
end
local function count(node)
  return 1 + (node[1] and count(node[1]) or 0) + (node[2] and count(node[2]) or 0)
end
local lasting = grow(18)
for depth = 4, 18, 4 do
  local total = 0
  for _ = 1, 1 << (20 - depth) do total = total + count(grow(depth)) end
  print(depth, total)
end
print(count(lasting))
