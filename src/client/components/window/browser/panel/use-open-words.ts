/*
 * Turns what was typed above a page into one of three things: a screen for a path on this
 * computer, a page load, or nothing. Paths are tried first and looked up asynchronously, so `show`
 * runs after the caller already has its answer. A path that can't be opened becomes a failure
 * stored under the tab's browser target, and the tab itself stays as it is.
 */
import { useStore } from 'jotai'
import { browserTargetOf } from '../../../../../shared/browser/targets.ts'
import { fileHref, folderHref } from '../../../../../shared/screen-routes.ts'
import { isSiteGroup } from '../../../../../shared/tab-groups.ts'
import { resolveUrlOrSearch } from '../../../../lib/resolve-url-or-search.ts'
import { locateTypedPath, typedPathHere, type LocatedTypedPath } from '../../../../lib/typed-path/locate-typed-path.ts'
import type { TypedPath } from '../../../../lib/typed-path/typed-path.ts'
import { useWindow } from '../../context.ts'
import { lateBrowserTabs } from '../../openers/browser-tabs.ts'
import { replaceTab, visitInTab } from '../../tab-model/group-model.ts'
import { newScreenId, type PageTab } from '../../tab-model/window-tab.ts'
import { useWindowTabActions } from '../../use-window-tabs/use-window-tabs.ts'
import { changeFailureAtom } from './page-failures-atom.ts'

/** Opens what the person typed above a page: a path on this computer, an address, or a web search. Returns false if nothing opens. */
export function useOpenWords(tab: PageTab): (words: string) => boolean {
  const { openScreen } = useWindow()
  const { apply } = useWindowTabActions()
  const store = useStore()

  function show(located: LocatedTypedPath, { typed }: TypedPath) {
    switch (located.kind) {
      case 'file': {
        const href = fileHref(located.path)
        // A page with a strip tab of its own can't be replaced by a file.
        if (isSiteGroup(tab.group ?? '')) return openScreen(href)
        // The screen gets a new id but takes the tab's position, with `visitInTab` building it
        // from the tab that it replaces.
        return apply((state) => replaceTab(state, tab.id, visitInTab(tab, { id: newScreenId(), kind: 'screen', href })))
      }
      case 'folder':
      case 'refused':
        return openScreen(folderHref(located.path))
      case 'missing':
      case 'failed': {
        const targetId = browserTargetOf(tab.id)
        return store.set(changeFailureAtom, targetId, (before) => {
          // A failure with `typed` came from an earlier wrong path, so its own `below` is carried
          // over instead of it. Two wrong paths in a row thus leave one typed failure over the
          // page's own, not a pile.
          const below = before?.typed === undefined ? before : before.below
          return { located, targetId, typed, url: typed, ...(below && { below }) }
        })
      }
    }
  }

  return (words) => {
    const path = typedPathHere(words)
    if (path) {
      // A lookup that rejects is shown like any other failed path, so `show` handles each outcome.
      const failed = (): LocatedTypedPath => ({ kind: 'failed', path: path.shown })
      void locateTypedPath(path)
        .catch(failed)
        .then((located) => show(located, path))
      // True means that the words were taken as a path, even if the lookup then finds nothing
      // there.
      return true
    }
    const url = resolveUrlOrSearch(words)
    if (url === undefined) return false
    lateBrowserTabs.now()?.navigateTab(tab.id, url)
    return true
  }
}
