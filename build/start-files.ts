import path from 'node:path'
import type { Rolldown } from 'vite'

type Graph = Pick<Rolldown.PluginContext, 'getModuleIds' | 'getModuleInfo'>

/**
 * Bundles what the main process loads at every start into a few files, named after the step that first needs them and the workers that also
 * need them. Left to itself, the bundler makes a file of each module that any later part shares with the start: 160 to find, read and link.
 * `steps` names the modules that the start loads one after another, each with an `import()`. If one is missing here, its file pulls in that
 * of a later step, and the browser starts only after the whole app has been read.
 */
export function startFiles(steps: Record<string, string>) {
  const files = new Map<string, string>()
  return {
    name: 'start-files',
    group: {
      debugName: 'start',
      name: (id: string) => files.get(id),
      test: (id: string) => files.has(id),
      // Each dependency has its own place. Otherwise a worker might find it only in the app's file.
      includeDependenciesRecursively: false,
    },
    buildEnd(this: Graph) {
      files.clear()
      const ids = Array.from(this.getModuleIds())
      // Sorted, because the names of the users are part of a file's name, and the bundler finds them in any order.
      const entries = ids.filter((id) => this.getModuleInfo(id)?.isEntry).toSorted()
      const users = entries.flatMap((id) => usersFrom(this, id))
      for (const [step, module] of Object.entries(steps))
        for (const id of reachedFrom(this, [path.resolve(module)]))
          if (!files.has(id)) files.set(id, [step, ...users.flatMap(({ name, needs }) => (needs.has(id) ? [name] : []))].join('-'))
    },
  }
}

/**
 * An entry with what it loads before it runs, and what it may load later. The app's own entry loads the steps, but doesn't count as their
 * user.
 */
function usersFrom(graph: Graph, entry: string) {
  const { name } = path.parse(entry)
  const first = reachedFrom(graph, [entry])
  if (name === 'entry') return [{ name, needs: first }]
  const later = reachedFrom(graph, [entry], { isLaterToo: true }).difference(first)
  return [
    { name, needs: first },
    { name: `${name}-later`, needs: later },
  ]
}

/** Returns these modules and all that they import. */
function reachedFrom(graph: Graph, ids: readonly string[], { isLaterToo = false } = {}): Set<string> {
  const reached = new Set(ids)
  // The loop also visits what is added on the way.
  for (const id of reached) {
    const { dynamicallyImportedIds = [], importedIds = [] } = graph.getModuleInfo(id) ?? {}
    for (const needed of isLaterToo ? [...importedIds, ...dynamicallyImportedIds] : importedIds) reached.add(needed)
  }
  return reached
}
