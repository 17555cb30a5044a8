import { readHref, screenKindAt } from './screen-routes.ts'
import type { ScreenKind } from './screens/screen-kind.ts'
import { SCREENS, type ShownScreen } from './screens/screens.ts'

/**
 * The search keys that name what an address shows, by its first segment. All others (layout,
 * selection, the folder beside a file) only say how it is shown.
 */
const IDENTIFYING_SEARCH: Readonly<Partial<Record<string, readonly string[]>>> = Object.fromEntries(
  (Object.values(SCREENS) as ScreenKind<ShownScreen>[]).flatMap(({ identifying, path }) =>
    identifying ? [[path.split('/')[1], identifying]] : [],
  ),
)

/**
 * The one thing an address shows, or nothing where more than one tab may show the like. Two addresses
 * of one identity are one tab's, so a window brings that tab up instead of opening a second. Windows
 * and the main process must agree on it, which is why both ask here.
 */
export function tabIdentityOf(href: string, homeDir?: string): string | undefined {
  const found = screenKindAt(href)
  return found?.kind.identityOf?.(found.at, homeDir)
}

/** Whether an address asks for more than a tab of the same identity shows: a selection, a folder beside a file. */
export function asksMoreThan(asked: string, shown: string): boolean {
  const [wanted, given] = [readHref(asked), readHref(shown)]
  if (!wanted || !given) return false
  const first = wanted.pathname.split('/').find(Boolean) ?? ''
  const identifying = Object.hasOwn(IDENTIFYING_SEARCH, first) ? IDENTIFYING_SEARCH[first]! : []
  return Array.from(wanted.search).some(([key, value]) => !identifying.includes(key) && given.search.get(key) !== value)
}
