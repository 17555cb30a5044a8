import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { extensionId } from '../extension-id.ts'
import { keepLastHandler } from '../last-handler.ts'
import type { Extension, ExtensionAccess, ExtensionPress, Extensions } from '../types/extensions.ts'
import type { Guest } from '../types/guests.ts'

/** Extensions of which only the manifests are read. The test plays their behaviour. */
export type MemoryExtensions = Extensions & {
  /** What the app did with extensions, oldest first: the method, the extension's id and the arguments. */
  done: { what: 'load' | 'unload' | 'remove' | 'press' | 'run'; id: string; with?: unknown }[]
  /** Sets what `run` returns. Without it, undefined. */
  onRun(answer: (id: string, expression: string) => unknown): void
  setIdle(id: string, isIdle: boolean): void
  /** A running extension asks for a tab, or for more access. */
  askTab(id: string, ask: { address?: string; isActive?: boolean }): Promise<Guest | undefined>
  askAccess(id: string, access: ExtensionAccess): Promise<boolean>
}

type Manifest = { name: string; version: string; key?: string; manifest_version?: number }

export function createMemoryExtensions(): MemoryExtensions {
  const loaded = new Map<string, Extension>()
  const busy = new Set<string>()
  const done: MemoryExtensions['done'] = []
  let answerRun: Parameters<MemoryExtensions['onRun']>[0] = () => undefined
  const tabHandler = keepLastHandler<Parameters<Extensions['onTab']>[0]>()
  const accessHandler = keepLastHandler<Parameters<Extensions['onAccess']>[0]>()
  const found = (id: string) => {
    const extension = loaded.get(id)
    if (!extension) throw new Error(`No extension ${id} is loaded`)
    return extension
  }
  return {
    reachGuests: true,
    done,
    async load(folder) {
      const manifest = JSON.parse(await readFile(path.join(folder, 'manifest.json'), 'utf8')) as Manifest
      if (manifest.manifest_version !== 3) throw new Error('Manifest version 2 is not supported')
      const extension = { id: extensionId(manifest.key, folder), name: manifest.name, version: manifest.version, folder }
      loaded.set(extension.id, extension)
      done.push({ what: 'load', id: extension.id, with: folder })
      return extension
    },
    allLoaded: async () => {},
    async unload(id) {
      found(id)
      loaded.delete(id)
      done.push({ what: 'unload', id })
    },
    async remove(folder) {
      const { key } = JSON.parse(await readFile(path.join(folder, 'manifest.json'), 'utf8')) as Manifest
      const id = extensionId(key, folder)
      loaded.delete(id)
      done.push({ what: 'remove', id })
    },
    list: () => Array.from(loaded.values()),
    async press(id, press: ExtensionPress) {
      found(id)
      done.push({ what: 'press', id, with: press })
    },
    async run(id, expression) {
      found(id)
      done.push({ what: 'run', id, with: expression })
      return answerRun(id, expression)
    },
    isIdle: async (id) => !busy.has(id),
    onTab: tabHandler.set,
    onAccess: accessHandler.set,
    onRun(answer) {
      answerRun = answer
    },
    setIdle(id, isIdle) {
      if (isIdle) busy.delete(id)
      else busy.add(id)
    },
    async askTab(id, { address = 'about:blank', isActive = true }) {
      const openTab = tabHandler.now()
      if (!openTab) throw new Error('No tab can be opened')
      return openTab({ extension: found(id), address, isActive })
    },
    askAccess: async (id, access) => (await accessHandler.now()?.({ extension: found(id), access })) ?? false,
  }
}
