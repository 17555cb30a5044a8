import { readHref, screenKindAt } from './screen-routes.ts'
import type { ScreenKind } from './screens/screen-kind.ts'
import { SCREENS, type ShownScreen } from './screens/screens.ts'

/**
 * The search parameters that identify what an address shows, by the address's first segment. All others (layout, selection, the folder next
 * to a file) only say how it is shown.
 */
const IDENTIFYING_SEARCH: Readonly<Partial<Record<string, readonly string[]>>> = Object.fromEntries(
  (Object.values(SCREENS) as ScreenKind<ShownScreen>[]).flatMap(({ identifying, path }) =>
    identifying ? [[path.split('/')[1], identifying]] : [],
  ),
)

/**
 * Identifies what an address shows, or returns undefined if several tabs may show it. A window doesn't open a second tab for the same
 * identity, but switches to the existing one. Windows and the main process must agree on this, so both use this function.
 */
export function tabIdentityOf(href: string, homeDir?: string): string | undefined {
  const found = screenKindAt(href)
  return found?.kind.identityOf?.(found.at, homeDir)
}

/**
 * Whether an address asks for something that an existing tab of the same identity doesn't show, such as a selection or a folder next to a
 * file.
 */
export function asksMoreThan(asked: string, shown: string): boolean {
  const [wanted, given] = [readHref(asked), readHref(shown)]
  if (!wanted || !given) return false
  const first = wanted.pathname.split('/').find(Boolean) ?? ''
  const identifying = Object.hasOwn(IDENTIFYING_SEARCH, first) ? IDENTIFYING_SEARCH[first]! : []
  return Array.from(wanted.search).some(([key, value]) => !identifying.includes(key) && given.search.get(key) !== value)
}
