import path from 'node:path'
import type { Rolldown } from 'vite'

/** How a module names what `late()` brings. */
const LATE = /\blate(?:<[^>]*>)?\(\s*async \(\) => \(await import\((["'])([^"']+)\1\)/g

/** The areas whose late parts come together, by where their modules lie; each belongs to the first that has it. */
const AREAS = [
  { name: 'late-files', folder: /components[\\/](?:document-viewers|code-editor|markdown[\\/]document)[\\/]|_app[\\/]files[\\/]/ },
  { name: 'late-settings', folder: /components[\\/](?:settings|setup|provider-settings|add-provider|ostrel-modals)[\\/]/ },
  {
    name: 'late-pages',
    folder: /window[\\/]browser[\\/]|_app[\\/](?:activity|extensions|tasks)[\\/]|components[\\/](?:activity|task)[\\/]/,
  },
  // Some of it stands in the first picture.
  { name: 'late-window', folder: /./ },
]
const SHARED = 'late-shared'

/**
 * Lays what `late()` brings into a few files: one for each area, and one for what several of them need. All are fetched soon after the
 * first picture; two hundred small ones would cost the computer more work than that picture.
 */
export function lateParts() {
  const files = new Map<string, string>()
  return {
    /** Has every module's file known before the modules are laid out. */
    arrange(graph: Pick<Rolldown.PluginContext, 'getModuleIds' | 'getModuleInfo'>) {
      files.clear()
      const parts = Array.from(graph.getModuleIds()).flatMap((id) => {
        const { code, dynamicallyImportedIds = [] } = graph.getModuleInfo(id) ?? {}
        const named = Array.from(code?.matchAll(LATE) ?? [], ([, , file]) => path.resolve(path.dirname(id), file))
        return dynamicallyImportedIds.filter((part) => named.includes(path.normalize(part)))
      })
      for (const area of AREAS) {
        const own = new Set(parts.filter((part) => AREAS.find(({ folder }) => folder.test(part)) === area))
        // What is added on the way is gone through too.
        for (const id of own) for (const needed of graph.getModuleInfo(id)?.importedIds ?? []) own.add(needed)
        for (const id of own) files.set(id, files.has(id) ? SHARED : area.name)
      }
    },
    group: {
      debugName: 'late',
      name: (id: string) => files.get(id),
      test: (id: string) => files.has(id),
      // What a part needs has its file too: otherwise the first area would take what others share.
      includeDependenciesRecursively: false,
    },
  }
}
