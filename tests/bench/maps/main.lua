local keys = {}
for i = 0, 199999 do keys[i + 1] = "customer " .. i * 7919 % 1000003 end
local total = 0
for _ = 1, 10 do
  local accounts = {}
  for _, key in ipairs(keys) do accounts[key] = #key end
  for round = 0, 2 do
    for _, key in ipairs(keys) do accounts[key] = accounts[key] + round end
  end
  for i = 1, #keys, 2 do accounts[keys[i]] = nil end
  for _, key in ipairs(keys) do total = total + (accounts[key] or 1) end
end
print(total)
