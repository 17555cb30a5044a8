const KEPT_AT = 'https://raw.githubusercontent.com/ghostery/adblocker/master/packages/adblocker/assets'
/** Against ads, trackers and pages that do harm. Lists are data: nothing in them ever runs. */
export const FILTER_LISTS: readonly string[] = [
  ...['easylist', 'easyprivacy'].map((name) => `${KEPT_AT}/easylist/${name}.txt`),
  `${KEPT_AT}/peter-lowe/serverlist.txt`,
  ...['badware', 'filters', 'privacy', 'quick-fixes', 'resource-abuse', 'unbreak'].map((name) => `${KEPT_AT}/ublock-origin/${name}.txt`),
]

const WITHIN_MS = 60_000

/** A list with those that it includes in their places, each once. */
export async function fetchList(address: string, seen: Set<string>, request: typeof fetch = fetch): Promise<string> {
  if (seen.has(address)) return ''
  seen.add(address)
  const answer = await request(address, { signal: AbortSignal.timeout(WITHIN_MS) })
  if (!answer.ok) throw new Error(`${answer.status} fetching ${address}`)
  const lines = (await answer.text()).split('\n').map(async (line) => {
    const [, included] = /^!#include (\S+)/.exec(line) ?? []
    return included === undefined ? line : fetchList(new URL(included, address).href, seen, request)
  })
  return (await Promise.all(lines)).join('\n')
}
