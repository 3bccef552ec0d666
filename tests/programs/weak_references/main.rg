# Weak references and pools: objects that go while others still know them.

Node:
    public name = ""
    public parent = @Node
    init(name=string):
        self.name = name
    attach(parent=&Node):
        self.parent = parent
    describe() -> string:
        if parent := self.parent:
            return f"{self.name} of {parent.name}"
        return f"{self.name} alone"
    destroy():
        print("node gone", self.name)

Particle:
    public energy = 0
    public tag = ""
    init(energy=int, tag=""):
        self.energy = energy
        self.tag = tag

Watcher:
    public target = @Particle
    watch(target=&Particle):
        self.target = target
    alive() -> bool:
        if _ := self.target:
            return true
        return false

Shelf:
    public particles = [&Particle]
    public newest = @Particle
    public name = "a shelf with a particle on it"
    put(particle=&Particle):
        self.particles.push(particle)
        self.newest = particle

# Its text lets go of other objects and makes new ones.
Label:
    shelf = &Shelf()
    init(shelf=&Shelf):
        self.shelf = shelf
    to_text() -> string:
        self.shelf.particles.clear()
        for i in range(5):
            self.shelf.particles.push(&Particle(i, "whatever takes the place of the old one"))
        self.shelf.name = "an empty shelf with a new name"
        return "label"

Twig:
    public name = ""
    public others = [@Twig]

    init(name=string):
        self.name = name

    destroy():
        print("twig gone", self.name)

Hedge:
    twigs = pool(Twig)

    grow(name=string, up=@Twig) -> &Twig:
        twig = self.twigs.get(name)
        for _ in range(2):
            if above := up:
                above.others.push(twig)
        return twig

Main:
    show(shelf=&Shelf, labels=[&Label]):
        name = shelf.name
        shelf.put(&Particle(1, "a tag that is long enough for a buffer"))
        if particle := shelf.newest:
            print(labels)
            print(particle.tag, name)

    show_single(shelf=&Shelf, label=null(&Label)):
        shelf.put(&Particle(2, "another tag that is long enough"))
        if particle := shelf.newest:
            print(label)
            print(particle.tag, shelf.name)

    # The best particle has nobody else when the shelf is empty.
    best_tag(shelf=&Shelf, known=[@Particle]) -> string:
        best = null(&Particle)
        for weak in known:
            if particle := weak:
                if found := best:
                    if particle.energy > found.energy:
                        best = particle
                else:
                    best = particle
        shelf.particles.clear()
        newer = &Particle(9, "in the place of an old one")
        if particle := best:
            return f"{particle.tag}, {newer.energy}"
        return newer.tag

    # The variable lets go of the last particle, which still has another name.
    last_energy(shelf=&Shelf) -> int:
        last = null(&Particle)
        for particle in shelf.particles:
            last = particle
        shelf.particles.clear()
        if particle := last:
            last = null
            if newest := shelf.newest:
                return particle.energy + newest.energy
        return 0

    init(args=[string]):
        shelf = &Shelf()
        label = &Label(shelf)
        self.show(shelf, [label])
        self.show_single(shelf, label)

        empty = @Node
        if node := empty:
            print("never", node.name)
        leaf = &Node("leaf")
        if length(args) == 0:
            node = &Node("root")
            leaf.attach(node)
            print(leaf.describe())
            weak = @Node
            weak = node
            other = weak
            print(weak == other, weak == empty, empty == @Node)
        print(leaf.describe())

        # The generation of a block tells its objects apart.
        watcher = Watcher()
        lost = 0
        for i in range(2000):
            particle = &Particle(i)
            watcher.watch(particle)
            if watcher.alive():
                lost += 1
        print(lost, watcher.alive())

        shelf.put(&Particle(3, "a tag for the last time"))
        if particle := shelf.newest:
            known = @Particle
            known = particle
            shelf.particles.clear()
            watcher.target = known
            print(particle.tag, watcher.alive())
        print(watcher.alive())

        particles = pool(Particle)
        first = particles.get(5, "first")
        for i in range(100):
            particles.get(i, f"p{i}")
        watcher.watch(first)
        print(length(particles), first.tag)
        sum = 0
        for particle in particles:
            if particle.energy % 2 == 0:
                particles.discard(particle)
            else:
                sum += particle.energy
        print(length(particles), sum, watcher.alive())
        particles.discard(first)
        print(length(particles), first.tag, watcher.alive())
        for particle in particles:
            if particle.energy < 6:
                print(particle.tag)

        # A loop goes on behind objects that its body takes out, also while another loop runs and new
        # objects need room.
        others = pool(Particle)
        pairs = 0
        for particle in particles:
            for other in particles:
                pairs += 1 if other.energy >= particle.energy else 0
            particles.discard(particle)
            for i in range(9):
                others.get(i)
        print(pairs, length(particles), length(others))

        known = [@Particle]
        for i in range(4):
            shelf.put(&Particle(i * 3 % 4, f"particle {i} of the shelf"))
            known.push(shelf.newest)
        print(self.best_tag(shelf, known), self.best_tag(shelf, known))
        shelf.put(&Particle(7))
        print(self.last_energy(shelf))

        # A loop pushes to the list of an object that may not be there.
        hedge = Hedge()
        root = hedge.grow("root", @Twig)
        twig = hedge.grow("twig", root)
        hedge.grow("leaf", twig)
        print(length(root.others), length(twig.others))
