/** The search keys of a Files address whose values are full paths. */
const FILES_ADDRESS_PATHS: ReadonlySet<string> = new Set(['root', 'file', 'tree', 'version'])

const isFilesAddress = (address: string): boolean => address.startsWith('/files?')

/** Updates a Files address after files have moved. `where` returns a path's new location. Everything else stays exactly the same. */
export function movedFilesAddress(address: string, where: (path: string) => string): string {
  if (!isFilesAddress(address)) return address
  const start = address.indexOf('?') + 1
  const pairs = address.slice(start).split('&')
  return address.slice(0, start) + pairs.map((pair) => movedPair(pair, where)).join('&')
}

function movedPair(pair: string, where: (path: string) => string): string {
  const equals = pair.indexOf('=')
  const [key, value] = [pair.slice(0, equals), pair.slice(equals + 1)]
  if (equals < 0 || !FILES_ADDRESS_PATHS.has(key)) return pair
  const path = decoded(value)
  const moved = path === undefined ? undefined : where(path)
  if (moved === undefined || moved === path) return pair
  const written = encodeURIComponent(moved)
  return `${key}=${value.includes('+') ? written.replaceAll('%20', '+') : written}`
}

function decoded(value: string): string | undefined {
  try {
    return decodeURIComponent(value.replaceAll('+', ' '))
  } catch {
    // The app didn't write this address, so leave it unchanged.
    return undefined
  }
}
