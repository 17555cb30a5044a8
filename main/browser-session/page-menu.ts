import type { Guest, GuestMenu } from '@tesselwick/desktop/types/guests.ts'
import { wordAtCaret, type Correction } from '@tesselwick/desktop/page/word-at-caret.ts'
import { writeText } from '@tesselwick/desktop/page/write-text.ts'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { decodedSegment } from '../../src/shared/screens/address.ts'
import { publisher } from '../base/publisher.ts'
import { personsPages } from '../guests/persons-pages.ts'
import type { GuestRecord } from '../guests/registry.ts'
import { WordSchema, type Spelling } from '../spelling/spelling.ts'
import { contextMenuTemplate, type PageMenuActs, type PageMenuRow, type PageMenuSpelling } from './context-menu.ts'
import type { AskedSaves } from './downloads/asked-saves.ts'
import type { DownloadList } from './downloads/download-list.ts'

export type PageMenuServices = {
  askedSaves: Pick<AskedSaves, 'noteAskedSave'>
  isDeveloperMode: () => boolean
  session: () => Pick<Partition, 'download'>
  /** Lists a download that could not begin, which also tells the person. */
  noteFailedDownload: DownloadList['noteFailed']
  /** Has the window draw the rows, and carries out the person's choice. */
  showMenu: (window: AppWindow, rows: PageMenuRow[], at: { x: number; y: number }) => Promise<void>
  spelling: Spelling
}

/** The context menus of pages, which their windows draw. */
export function createPageMenus({ askedSaves, isDeveloperMode, noteFailedDownload, session, showMenu, spelling }: PageMenuServices) {
  const asked = new WeakMap<Guest, GuestMenu>()
  return {
    watchGuest(guest: Guest) {
      guest.on('menu', (menu) => asked.set(guest, menu))
      guest.on('input', ({ isWriting }) => isWriting && spelling.prepare())
    },
    /** The window passes the point that the person clicked. */
    async openPageMenu({ contents: guest, entry: { hostId, targetId } }: GuestRecord, at: { x: number; y: number }): Promise<void> {
      const menu = asked.get(guest)
      if (!menu) return
      const askForTab = (newWindow: boolean) => (url: string) => {
        const tabId = StoreId.newTabId()
        personsPages.noteOpened(tabId, targetId, { isApart: true })
        publisher.publish('browser.open-in-new-tab', { background: true, newWindow, tabId, targetId, url })
      }
      const rows = contextMenuTemplate(guest, menu, {
        acts: actsIn(guest, menu, async (address) => {
          const forget = askedSaves.noteAskedSave(guest.targetId, address)
          // The browser doesn't navigate to such an address, so the picture is downloaded instead.
          const isInPage = /^(?:data|blob):/i.test(address)
          try {
            await (isInPage ? clickDownload(guest, address, menu.frame) : session().download(guest, address))
          } catch (error) {
            forget()
            if (isInPage) throw error
            noteFailedDownload({ address, fileName: nameInAddress(address) }, { targetId, windowId: hostId })
          }
        }),
        isDeveloperMode: isDeveloperMode(),
        spelling: menu.isEditable && !menu.isSecret ? await spellingIn(guest, menu, spelling) : undefined,
        places: {
          step: (direction) => guest.step(direction === 'back' ? -1 : 1),
          openInNewTab: askForTab(false),
          openInNewWindow: askForTab(true),
        },
      })
      await showMenu(guest.window, rows, at)
    },
  }
}

/** How long a busy page may delay its menu. */
const PAGE_ANSWERS_MS = 200

async function spellingIn(guest: Guest, menu: GuestMenu, spelling: Spelling): Promise<PageMenuSpelling | undefined> {
  const word = await settledWithin(wordIn(guest, menu), PAGE_ANSWERS_MS)
  const corrections = word === undefined ? undefined : await spelling.correctionsOf(word)
  if (word === undefined || !corrections) return undefined
  return { corrections, correct: (by) => wordIn(guest, menu, { word, by }), addWord: () => spelling.addWord(word) }
}

/** Runs isolated from the page's own scripts, which could falsify the result. */
async function wordIn(guest: Guest, { document, frame }: GuestMenu, correction?: Correction): Promise<string | undefined> {
  const world = await guest.command('Page.createIsolatedWorld', { frameId: document, worldName: 'tesselwick-spelling' }, frame)
  const { executionContextId: contextId } = z.object({ executionContextId: z.number() }).parse(world)
  const expression = `(${wordAtCaret.toString()})(${JSON.stringify(correction)}, ${writeText.toString()})`
  const said = await guest.command('Runtime.evaluate', { contextId, expression, returnByValue: true }, frame)
  return z.object({ result: z.object({ value: WordSchema.optional() }) }).parse(said).result.value
}

function nameInAddress(address: string): string {
  const { host = '', pathname = '' } = URL.parse(address) ?? {}
  const name = pathname.split('/').findLast(Boolean)
  return name === undefined ? host : decodedSegment(name)
}

const EDITS = { cut: 'x', copy: 'c', paste: 'v', selectAll: 'a' } as const

function actsIn(guest: Guest, { frame }: GuestMenu, saveAs: PageMenuActs['saveAs']): PageMenuActs {
  return {
    saveAs,
    copyText: (text) => guest.window.run(`navigator.clipboard.writeText(${JSON.stringify(text)})`),
    async copyImage(address) {
      const picture = await pictureOf(guest, address, frame)
      if (picture) await guest.window.run(`(${putPictureOnClipboard.toString()})(${JSON.stringify(picture)})`)
    },
    async edit(act) {
      const key = EDITS[act]
      const press = { code: `Key${key.toUpperCase()}`, commands: [act], key, windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0) }
      await guest.command('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press })
      await guest.command('Input.dispatchKeyEvent', { type: 'keyUp', ...press, commands: undefined })
    },
  }
}

const clickDownload = (guest: Guest, address: string, frame: string | undefined) => {
  const expression = `Object.assign(document.createElement('a'), { download: '', href: ${JSON.stringify(address)} }).click()`
  return guest.command('Runtime.evaluate', { expression, userGesture: true }, frame)
}

type ResourceTree = { frame: { id: string }; resources: { url: string }[]; childFrames?: ResourceTree[] | undefined }
const ResourceTreeSchema: z.ZodType<ResourceTree> = z.object({
  frame: z.object({ id: z.string() }),
  resources: z.array(z.object({ url: z.string() })),
  get childFrames() {
    return z.array(ResourceTreeSchema).optional()
  },
})
const ContentSchema = z.object({ content: z.string(), base64Encoded: z.boolean() })

/** A picture as loaded in the page, as a data address. */
async function pictureOf(guest: Guest, url: string, frame: string | undefined): Promise<string | undefined> {
  if (/^data:/i.test(url)) return url
  const { frameTree } = z.object({ frameTree: ResourceTreeSchema }).parse(await guest.command('Page.getResourceTree', {}, frame))
  const holderIn = (tree: ResourceTree): string | undefined =>
    tree.resources.some((one) => one.url === url) ? tree.frame.id : tree.childFrames?.map(holderIn).find((id) => id !== undefined)
  const frameId = holderIn(frameTree)
  if (frameId === undefined) return undefined
  const { base64Encoded, content } = ContentSchema.parse(await guest.command('Page.getResourceContent', { frameId, url }, frame))
  // The browser detects the actual format by the content. Only SVG is text.
  return base64Encoded ? `data:image/png;base64,${content}` : `data:image/svg+xml,${encodeURIComponent(content)}`
}

/** Runs in the window. Injected as text, so it can't use anything outside itself. */
async function putPictureOnClipboard(address: string): Promise<void> {
  const image = new Image()
  image.src = address
  await image.decode()
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
  canvas.getContext('2d')?.drawImage(image, 0, 0)
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })])
}
