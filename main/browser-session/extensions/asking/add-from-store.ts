import { isExtensionId } from '../extension-id.ts'
import type { BrowserExtensions } from '../lifecycle/lifecycle.ts'
import type { ExtensionRecords } from '../lifecycle/records.ts'
import { ManifestSchema, parseManifest } from '../manifest.ts'
import type { WebStore } from '../packages/web-store.ts'
import {
  accessOf,
  coversOrigins,
  joinAccess,
  newAccessLines,
  NO_ACCESS,
  permissionLines,
  refusalOf,
  wantsDebugger,
  type Access,
} from '../versions/access.ts'
import { describeVersion } from '../versions/describe.ts'
import { readVersions } from '../versions/disk.ts'
import type { ExtensionQuestions } from './questions.ts'

type AskingServices = {
  extensions: Pick<BrowserExtensions, 'addBrowserExtension' | 'describePackage'>
  extensionsDir: string
  questions: Pick<ExtensionQuestions, 'askWindows'>
  records: ExtensionRecords
  webStore: WebStore
}

/** What the store's page says about the extension to be added. */
type StorePageExtension = {
  id: string
  /** The manifest as the page passes it: a JSON text or the parsed value. */
  manifest: unknown
  name: string
  /** A data address. */
  icon: string | null
}

export type ExtensionAsking = {
  /** Call when the person clicks the button on the store's page. Rejects if they agree but the extension can't be added. */
  confirmInstall(extension: StorePageExtension): Promise<{ action: 'allow' | 'deny' }>
  /** Adds an extension by its id or the address of its store page, as typed by the person. Returns whether it was added. */
  addByAddress(address: string): Promise<boolean>
  /** Call when a running extension asks for more permissions. */
  confirmPermissions(extension: { id: string; name: string; folder: string }, asked: Partial<Access>): Promise<boolean>
}

const STORE_HOSTS = ['chromewebstore.google.com', 'chrome.google.com']

/** Adds an extension, or grants one more permissions, only after the person has read what it may do and agreed. */
export function createExtensionAsking({ extensions, extensionsDir, questions, records, webStore }: AskingServices): ExtensionAsking {
  async function download(id: string) {
    const [named] = await webStore.fetchStorePackages([id])
    if (named?.id !== id) throw new Error('the store has no package for it')
    return webStore.downloadStorePackage(named)
  }

  return {
    async confirmInstall({ icon, id, manifest, name }) {
      const parsed = ManifestSchema.parse(typeof manifest === 'string' ? parseManifest(manifest) : manifest)
      const refusal = refusalOf(parsed)
      if (refusal) throw new Error(refusal)
      const shown = accessOf(parsed)
      if (!(await questions.askWindows({ kind: 'add', name, icon, lines: permissionLines(shown) }))) return { action: 'deny' }
      await extensions.addBrowserExtension(id, await download(id), shown)
      return { action: 'allow' }
    },

    async addByAddress(address) {
      const id = storeIdOf(address)
      if (!id) throw new Error('This is not the address of an extension in the Chrome Web Store')
      const checked = await download(id)
      // Without the store's page, only the package itself says which permissions it wants.
      const { access: shown, icon, name, refusal } = await extensions.describePackage(checked)
      if (refusal) throw new Error(refusal)
      if (!(await questions.askWindows({ kind: 'add', name, icon, lines: permissionLines(shown) }))) return false
      await extensions.addBrowserExtension(id, checked, shown)
      return true
    },

    async confirmPermissions({ folder, id, name }, { origins = [], permissions = [] }) {
      const asked = { origins, permissions }
      if (wantsDebugger(asked)) return false
      const version = (await readVersions(extensionsDir, id)).find(({ path }) => path === folder)
      const record = records.extensionRecord(id)
      if (!version || !record) return false
      const { manifest } = version
      const declared = [...accessOf(manifest).origins, ...manifest.optional_host_permissions]
      const mayAsk = new Set([...manifest.permissions, ...manifest.optional_permissions])
      if (!coversOrigins(declared, origins) || !permissions.every((permission) => mayAsk.has(permission))) return false
      const lines = newAccessLines(joinAccess(record.required, record.optional ?? NO_ACCESS), asked)
      if (lines.length > 0) {
        const { icon } = await describeVersion(version)
        if (!(await questions.askWindows({ kind: 'allow-more', name, icon, lines }))) return false
      }
      const now = records.extensionRecord(id)
      if (!now) return false
      records.updateExtensionRecord(id, { optional: joinAccess(now.optional ?? NO_ACCESS, asked) })
      return true
    },
  }
}

function storeIdOf(address: string): string | undefined {
  const text = address.trim()
  if (isExtensionId(text)) return text
  const url = URL.parse(text)
  if (url?.protocol !== 'https:' || !STORE_HOSTS.includes(url.hostname)) return undefined
  return url.pathname.split('/').find(isExtensionId)
}
