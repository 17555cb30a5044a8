import path from 'node:path'
import type { Rolldown } from 'vite'

type Graph = Pick<Rolldown.PluginContext, 'getModuleIds' | 'getModuleInfo'>

/**
 * Lays what the main process loads at every start into a few files, named after the step that first needs them and the workers that need
 * them too. Left to itself, the bundler makes a file of each module that any later part shares with the start: 160 to find, read and link.
 * `steps` names the modules that the start loads one after another, each with an `import()`. One that is missing here would bring the file
 * of a later step along, and the browser would start after the whole app was read.
 */
export function startFiles(steps: Record<string, string>) {
  const files = new Map<string, string>()
  return {
    name: 'start-files',
    group: {
      debugName: 'start',
      name: (id: string) => files.get(id),
      test: (id: string) => files.has(id),
      // What a module needs has its own place: otherwise a worker could find it only in the app's file.
      includeDependenciesRecursively: false,
    },
    buildEnd(this: Graph) {
      files.clear()
      const ids = Array.from(this.getModuleIds())
      const users = ids.filter((id) => this.getModuleInfo(id)?.isEntry).flatMap((id) => usersFrom(this, id))
      for (const [step, module] of Object.entries(steps))
        for (const id of reachedFrom(this, [path.resolve(module)]))
          if (!files.has(id)) files.set(id, [step, ...users.flatMap(({ name, needs }) => (needs.has(id) ? [name] : []))].join('-'))
    },
  }
}

/** An entry with what it loads before it runs, and what it may load later. The app's own entry loads the steps, which are not its users. */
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

/** These modules and all that they import. */
function reachedFrom(graph: Graph, ids: readonly string[], { isLaterToo = false } = {}): Set<string> {
  const reached = new Set(ids)
  // What is added on the way is gone through too.
  for (const id of reached) {
    const { dynamicallyImportedIds = [], importedIds = [] } = graph.getModuleInfo(id) ?? {}
    for (const needed of isLaterToo ? [...importedIds, ...dynamicallyImportedIds] : importedIds) reached.add(needed)
  }
  return reached
}
