import path from 'node:path'
import type { Rolldown } from 'vite'

/** How a module names what it loads with `late()`. */
const LATE = /\blate(?:<[^>]*>)?\(\s*async \(\) => \(await import\((["'])([^"']+)\1\)/g

/** The areas whose late parts are loaded together, by the folders of their modules. Each module belongs to the first area that has it. */
const AREAS = [
  { name: 'late-files', folder: /features[\\/](?:documents|files)[\\/]|common[\\/](?:code-blocks|pictures|markdown[\\/]document)[\\/]/ },
  { name: 'late-settings', folder: /features[\\/](?:settings|setup|providers|feedback)[\\/]/ },
  { name: 'late-pages', folder: /features[\\/](?:browser|activity)[\\/]|chat[\\/]tasks[\\/]|screens[\\/]routes[\\/]/ },
  // Some of these are part of the first picture.
  { name: 'late-window', folder: /./ },
]
const SHARED = 'late-shared'

/**
 * Bundles what `late()` loads into a few files: one for each area, and one for what several areas need. All are fetched soon after the
 * first picture. Two hundred small files would cost the computer more work than that picture.
 */
export function lateParts() {
  const files = new Map<string, string>()
  return {
    /** Decides on every module's file before the bundler lays the modules out. */
    arrange(graph: Pick<Rolldown.PluginContext, 'getModuleIds' | 'getModuleInfo'>) {
      files.clear()
      const parts = Array.from(graph.getModuleIds()).flatMap((id) => {
        const { code, dynamicallyImportedIds = [] } = graph.getModuleInfo(id) ?? {}
        const named = Array.from(code?.matchAll(LATE) ?? [], ([, , file]) => path.resolve(path.dirname(id), file))
        return dynamicallyImportedIds.filter((part) => named.includes(path.normalize(part)))
      })
      for (const area of AREAS) {
        const own = new Set(parts.filter((part) => AREAS.find(({ folder }) => folder.test(part)) === area))
        if (parts.length && !own.size) throw new Error(`No late part lies in ${String(area.folder)}, the folders of ${area.name}`)
        // The loop also visits what is added on the way.
        for (const id of own) for (const needed of graph.getModuleInfo(id)?.importedIds ?? []) own.add(needed)
        for (const id of own) files.set(id, files.has(id) ? SHARED : area.name)
      }
    },
    group: {
      debugName: 'late',
      name: (id: string) => files.get(id),
      test: (id: string) => files.has(id),
      // Each dependency has a file of its own choice, too. Otherwise the first area would take what others share.
      includeDependenciesRecursively: false,
    },
  }
}
