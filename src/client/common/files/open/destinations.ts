/*
 * Turns a target into the list of ways to open it, each with an `id`, a label and a function that
 * does it. Nothing opens while the list is built: each `run` calls one of the given services
 * later. The kind of target and whether there is a window decide what is listed, and the order
 * matters because the first entry is the default.
 */
import { tesselwickUrlOf } from '@tesselwick/shared/app-links.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import type { OpenTarget, OpenTargetOptions } from '../../../kit/tools/open-gestures.ts'
import type { WindowContextValue } from '../../tabs/context.ts'
import { runsScript } from '../../links/targets/runs-script.ts'

/** One way to open a target. */
export type Destination = { id: string; label: string; run: () => void }

type DestinationsServices = {
  /** Null in dialogs, and in windows without tabs. */
  window: Pick<WindowContextValue, 'openPage' | 'openPath' | 'openScreen'> | null
  openOutside: (url: string, options?: OpenTargetOptions) => void
  reveal: (path: string, chatId?: string) => void
  copy: (target: OpenTarget, named: string) => void
}

/** Returns the ways to open a target, the default one first. Empty for an address that nothing may open. */
export function destinationsOf(target: OpenTarget, options: OpenTargetOptions | undefined, services: DestinationsServices): Destination[] {
  const { copy, openOutside, reveal, window } = services
  const ownTab = (run: () => void) => ({ id: 'openNewTab', label: 'Open in new tab', run })
  switch (target.kind) {
    case 'page': {
      const { url } = target
      // Returning here leaves out copying too, so such an address gets no entry at all.
      if (!url || runsScript(url)) return []
      const outside = { id: 'openOutside', label: 'Open in your browser', run: () => openOutside(url, options) }
      // `mailto:` and `tel:` addresses aren't pages.
      const isPage = window && /^(?:https?|file):/i.test(url)
      // With a window, an `https:` address gets five entries and starts with `open`. A `mailto:`
      // address, or any page without a window, gets only `openOutside` and `copy`, so the browser
      // entry becomes the default.
      return [
        ...(isPage
          ? [
              { id: 'open', label: 'Open', run: () => window.openPage(url, { ownTab: true }) },
              ownTab(() => window.openPage(url, { behind: true, newTab: true })),
              { id: 'openNewWindow', label: 'Open in new window', run: () => window.openPage(url, { newWindow: true }) },
            ]
          : []),
        outside,
        { id: 'copy', label: 'Copy link', run: () => copy(target, url) },
      ]
    }
    case 'screen': {
      const { href } = target
      // Unlike a page, a screen has no way to open outside, so without a window even copying is
      // left out.
      if (!window) return []
      // May be undefined, and then the list ends without Copy link.
      const address = tesselwickUrlOf(href)
      return [
        { id: 'open', label: 'Open', run: () => window.openScreen(href, { ownTab: true }) },
        ownTab(() => window.openScreen(href, { behind: true, newTab: true })),
        { id: 'openNewWindow', label: 'Open in new window', run: () => window.openScreen(href, { newWindow: true }) },
        ...(address === undefined ? [] : [{ id: 'copy', label: 'Copy link', run: () => copy(target, address) }]),
      ]
    }
    case 'path': {
      const { chatId, path } = target
      if (!window) return []
      // Spread into each call below, so a path without a chat passes no `group` key at all, rather
      // than an undefined one.
      const owner = chatId === undefined ? {} : { group: chatId }
      return [
        { id: 'open', label: 'Open', run: () => window.openPath(path, { ...owner, ownTab: true }) },
        ownTab(() => window.openPath(path, { ...owner, behind: true, newTab: true })),
        { id: 'openNewWindow', label: 'Open in new window', run: () => window.openPath(path, { ...owner, newWindow: true }) },
        { id: 'reveal', label: osConventions().showInFileManager, run: () => reveal(path, chatId) },
        { id: 'copy', label: 'Copy path', run: () => copy(target, path) },
      ]
    }
  }
}
