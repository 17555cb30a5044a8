import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { verifyPackage, type CheckedPackage, type StorePackage } from './verify-package.ts'

/** Where extensions come from. All failures are thrown, and nothing is retried here. */
export type WebStore = {
  /** The current packages of the given extensions, in the store's order. Leaves out extensions that it doesn't have. */
  fetchStorePackages(ids: readonly string[]): Promise<StorePackage[]>
  downloadStorePackage(wanted: StorePackage): Promise<CheckedPackage>
}

type WebStoreServices = {
  /** The version of the browser that extensions run in, such as `156.0.8078.159`. */
  browserVersion: () => string
  fetch?: typeof fetch
  /** The SHA-256 of the key that must have signed the packages, if not the Chrome Web Store's. */
  storeKey?: string
}

const UPDATE_SERVICE = 'https://update.googleapis.com/service/update2/json'
const ASK_TIMEOUT_MS = 30_000
const DOWNLOAD_TIMEOUT_MS = 10 * 60_000

/** The Chrome Web Store, accessed through its update service (Omaha 3.1). */
export function createWebStore({ browserVersion, fetch = globalThis.fetch, storeKey }: WebStoreServices): WebStore {
  return {
    async fetchStorePackages(ids) {
      if (ids.length === 0) return []
      const request = {
        '@updater': 'chromecrx',
        acceptformat: 'crx3',
        app: ids.map((appid) => ({ appid, updatecheck: {} })),
        os: { arch: process.arch === 'ia32' ? 'x86' : process.arch, platform: SYSTEM_NAMES.get(process.platform) ?? process.platform },
        prodversion: browserVersion(),
        protocol: '3.1',
        requestid: randomUUID(),
        sessionid: randomUUID(),
      }
      const response = await fetch(UPDATE_SERVICE, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify({ request }),
        signal: AbortSignal.timeout(ASK_TIMEOUT_MS),
      })
      if (!response.ok) throw new Error(`the store's update service answered ${response.status}`)
      return parseStoreAnswer(await response.text())
    },
    async downloadStorePackage(wanted) {
      const response = await fetch(wanted.url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) })
      if (!response.ok) throw new Error(`the store's package answered ${response.status}`)
      return verifyPackage(new Uint8Array(await response.arrayBuffer()), wanted, storeKey)
    },
  }
}

const SYSTEM_NAMES = new Map<NodeJS.Platform, string>([
  ['win32', 'win'],
  ['darwin', 'mac'],
])

/** The store puts this before its answer, so that other sites can't run the answer as a script. */
const GUARD_PREFIX = /^\s*\)\]\}'/

const AnswerSchema = z.object({
  response: z.object({ app: z.array(z.object({ appid: z.string(), updatecheck: z.unknown().optional() })) }),
})
const UpdateSchema = z.object({
  manifest: z.object({
    version: z.string(),
    packages: z.object({ package: z.array(z.object({ name: z.string(), hash_sha256: z.string() })) }),
  }),
  urls: z.object({ url: z.array(z.object({ codebase: z.string() })) }),
})

/** The packages in an answer of the update service. Leaves out extensions without a package or without a safe address. */
export function parseStoreAnswer(text: string): StorePackage[] {
  const { response } = AnswerSchema.parse(JSON.parse(text.replace(GUARD_PREFIX, '')))
  return response.app.flatMap(({ appid, updatecheck }) => {
    const update = UpdateSchema.safeParse(updatecheck)
    if (!update.success) return []
    const { manifest, urls } = update.data
    const [first] = manifest.packages.package
    const base = urls.url.find(({ codebase }) => codebase.startsWith('https://'))
    const url = first && base && URL.parse(first.name, base.codebase)
    return url?.protocol === 'https:' ? { id: appid, sha256: first.hash_sha256, url: url.href, version: manifest.version } : []
  })
}
