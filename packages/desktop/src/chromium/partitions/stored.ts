import { STORED_KINDS, type Cookie, type Partition, type StoredKind } from '../../types/partitions.ts'
import type { Session } from '../pipe.ts'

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

export function createStored({ withPage }: StoredOptions): Pick<Partition, 'cookies' | 'clear'> {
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
        withPage(async (session) => {
          for (const { domain, name, path } of cookies) await session.send('Network.deleteCookies', { domain, name, path })
        }),
    },
    clear: ({ kinds = STORED_KINDS, origin } = {}) =>
      withPage(async (session) => {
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
