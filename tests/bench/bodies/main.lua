local function attract(body, dx, dy, dz, pull)
  body.vx = body.vx + dx * pull
  body.vy = body.vy + dy * pull
  body.vz = body.vz + dz * pull
end
local function move(body, step)
  body.x = body.x + body.vx * step
  body.y = body.y + body.vy * step
  body.z = body.z + body.vz * step
end
local function advance(bodies, step)
  for i = 1, #bodies do
    for j = i + 1, #bodies do
      local a, b = bodies[i], bodies[j]
      local dx, dy, dz = a.x - b.x, a.y - b.y, a.z - b.z
      local square = dx * dx + dy * dy + dz * dz + 0.01
      local pull = step / (square * math.sqrt(square))
      attract(a, dx, dy, dz, -b.mass * pull)
      attract(b, dx, dy, dz, a.mass * pull)
    end
  end
  for i = 1, #bodies do move(bodies[i], step) end
end
local bodies = {{x = 0.0, y = 0.0, z = 0.0, vx = 0.0, vy = 0.0, vz = 0.0, mass = 40.0}}
for i = 1, 4 do
  bodies[#bodies + 1] = {x = i + 0.0, y = i * 0.5, z = 0.1, vx = 0.3, vy = 6.0 / i, vz = 0.01 * i,
                         mass = 0.001 * i}
end
for _ = 1, 12000000 do advance(bodies, 0.001) end
local total = 0.0
for _, b in ipairs(bodies) do
  total = total + 0.5 * b.mass * (b.vx * b.vx + b.vy * b.vy + b.vz * b.vz)
end
print(string.format("%.17g", total))
