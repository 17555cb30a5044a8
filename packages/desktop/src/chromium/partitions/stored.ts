import { STORED_KINDS, type Cookie, type Partition, type StoredKind } from '../../types/partitions.ts'
import type { Session } from '../pipe.ts'
import type { Protocol } from 'devtools-protocol'

const EVERY_SITE = '*'
const STORAGES: Record<Exclude<StoredKind, 'cache'>, string> = {
  cookies: 'cookies',
  localStorage: 'local_storage',
  indexedDB: 'indexeddb',
  fileSystems: 'file_systems',
  serviceWorkers: 'service_workers',
  cacheStorage: 'cache_storage',
}

type StoredOptions = {
  /** Lends a session of a page of the partition. */
  withPage: <Value>(work: (session: Session) => Promise<Value>) => Promise<Value>
}

/** Browsers keep no cookie for longer. */
const LONGEST_SECONDS = 400 * 24 * 60 * 60

export function createStored({ withPage }: StoredOptions): Pick<Partition, 'cookies' | 'clear'> {
  /** The cookies without an end, with their values, when they were last looked at. */
  let seen = new Set<string>()
  let lastWork: Promise<unknown> = Promise.resolve()
  /** One at a time, so that nothing comes back that was just deleted. */
  function inTurn<Value>(work: (session: Session) => Promise<Value>): Promise<Value> {
    const done = lastWork.then(() => withPage(work))
    lastWork = done.catch(() => {}) // The caller hears of it.
    return done
  }
  return {
    cookies: {
      all: () =>
        withPage(async (session) => {
          const { cookies } = await session.send('Network.getAllCookies')
          return cookies.map(({ name, value, domain, path, expires, httpOnly, secure, sameSite }): Cookie => ({
            name,
            value,
            domain,
            path,
            httpOnly,
            secure,
            ...(expires > 0 && { expires }),
            ...(sameSite && { sameSite }),
          }))
        }),
      set: (cookie) =>
        withPage(async (session) => {
          const { success } = await session.send('Network.setCookie', cookie)
          if (!success) throw new Error(`The browser does not take the cookie ${cookie.name}`)
        }),
      remove: (cookies) =>
        inTurn(async (session) => {
          for (const { domain, name, path } of cookies) await session.send('Network.deleteCookies', { domain, name, path })
        }),
      // The browser itself does this only for its own tabs, not for the pages in windows of apps.
      keepAll: () =>
        inTurn(async (session) => {
          const { cookies } = await session.send('Network.getAllCookies')
          const ending = cookies.filter((cookie) => cookie.session).map((cookie) => ({ cookie, key: JSON.stringify(cookie) }))
          const [old, fresh] = [ending.filter(({ key }) => seen.has(key)), ending.filter(({ key }) => !seen.has(key))]
          seen = new Set(fresh.map(({ key }) => key))
          const expires = Date.now() / 1000 + LONGEST_SECONDS
          // All at once, before their sites can change them.
          await Promise.all(old.map(({ cookie }) => session.send('Network.setCookie', { ...asSet(cookie), expires })))
          return fresh.length > 0
        }),
    },
    clear: ({ kinds = STORED_KINDS, origin } = {}) =>
      inTurn(async (session) => {
        const types = kinds.flatMap((kind) => (kind === 'cache' ? [] : [STORAGES[kind]]))
        // Only "all" leaves no names of emptied buckets, in which a site could keep something, too.
        const storageTypes = types.length === Object.keys(STORAGES).length ? 'all' : types.join()
        if (storageTypes) await session.send('Storage.clearDataForOrigin', { origin: origin ?? EVERY_SITE, storageTypes })
        if (origin !== undefined) return
        if (kinds.includes('cookies')) await session.send('Network.clearBrowserCookies')
        if (kinds.includes('cache')) await session.send('Network.clearBrowserCache')
      }),
  }
}

/** The command's parameters for a cookie that stays the same. One that only its own host gets may not name a domain. */
function asSet(cookie: Protocol.Network.Cookie): Protocol.Network.SetCookieRequest {
  const { domain, httpOnly, name, partitionKey, path, priority, sameSite, secure, sourcePort, sourceScheme, value } = cookie
  const isOfDomain = domain.startsWith('.')
  const url = `${secure || sourceScheme === 'Secure' ? 'https' : 'http'}://${isOfDomain ? domain.slice(1) : domain}${path}`
  return {
    httpOnly,
    name,
    path,
    priority,
    secure,
    sourcePort,
    sourceScheme,
    url,
    value,
    ...(isOfDomain && { domain }),
    ...(sameSite && { sameSite }),
    ...(partitionKey && { partitionKey }),
  }
}
