/*
 * Runs the page editor against an in-memory desktop and a real HTML file in a temporary folder.
 * openEditor wires up one guest, its entry and a partition. The tests then load the page, start an
 * edit and speak as the page through the partition's guest script. Results are read from the
 * guest's address, the messages sent back to the script and the published news. Each load returns
 * a generation number, which a later stop must present to have any effect.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { createMemoryPartitions, type MemoryScript } from '@tesselwick/desktop/memory/memory-partitions.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { PAGE_EDIT_PARAM, withoutPageEditParam } from '../../../src/shared/browser/page-edit-address.ts'
import { bindGuest } from '../../guests/bind-guest.ts'
import { sendInput } from '../../guests/commands/send-input.ts'
import { createEntry } from '../../guests/guest-entry.ts'
import { thisDisk } from '../disk/disk.ts'
import { userDataViewRule } from '../view-rule.ts'
import { createPageEditor } from './page-editor.ts'

/** What was sent to the editor in a page. */
const toEditor = ({ sent }: MemoryScript) => sent.map(({ value }) => value).filter((value) => !Object.hasOwn(value as object, 'isReplaced'))

async function openEditor({ readBundle = async () => 'bundle' } = {}) {
  const folder = mkdtempSync(path.join(tmpdir(), 'page-editor-'))
  // The space makes the path differ from its URL form: the address ends in a%20b.html, while the
  // boot message carries the plain name.
  const file = path.join(folder, 'a b.html')
  writeFileSync(file, '<p>One</p>')
  const { capabilities, windows } = createMemoryDesktop()
  const window = await windows.open({ bootValues: {} })
  await capabilities.guests.claim(window, 'tab')
  const guest = capabilities.guests.of('tab')!
  // The page navigates to another address.
  guest.onCommand((_method, params) => {
    // replacePage navigates by evaluating an expression that ends in location.replace with a JSON
    // string. This handler takes out that string, parses it and makes the guest go there, which
    // fires the navigated event that replacePage waits for. The empty answer matters too: a result
    // value of false would make replacePage reject.
    const found = / && location\.replace\((.*)\)$/.exec((params as { expression?: string }).expression ?? '')
    if (found) void guest.go(`file://${JSON.parse(found[1])}`)
    return {}
  })
  const pages = createMemoryPartitions().open('pages')
  const editor = createPageEditor({
    addPicture: async ({ folder: at, name }) => ({ path: path.join(at, `added-${name}`) }),
    logger: silentLogger,
    readBundle,
    text: () => ({
      disk: thisDisk,
      platform: process.platform,
      viewRule: () => userDataViewRule({ home: folder, userDataDir: path.join(folder, 'data') }),
    }),
  })
  const entry = createEntry('tab')
  bindGuest(entry, guest, silentLogger)
  editor.followPageEdits({ entry, guest })
  // Until this has run there is no guest script, and whatever the editor sends to the page is
  // silently dropped.
  editor.servePageEditorBoot(pages)
  onTestFinished(() => {
    // One of these disposers ends a running edit, so none outlives its test.
    for (const end of entry.disposers) end()
    rmSync(folder, { recursive: true })
  })
  return { address: `file://${folder}/a%20b.html`, editor, entry, file, folder, guest, pages }
}

test('a page keeps its query and position, is edited at a separate address, and returns from there', async () => {
  const { address, editor, file, folder, guest, pages } = await openEditor()
  await guest.load(`${address}?tab=2#end`)
  const first = await editor.loadEditablePage(guest, { path: file })
  const edited = guest.state().address
  expect(edited).toMatch(new RegExp(`\\?tab=2&${PAGE_EDIT_PARAM}=[\\w-]{36}#end$`))
  // The fragment is removed because the request handler compares addresses without it. The same
  // file at its plain address passes through untouched.
  const asked = { guest, address: edited.replace('#end', ''), kind: 'mainFrame' as const }
  expect(await pages.request(asked)).toMatchObject({ verdict: { answer: { body: '<p data-editor-id="0">One</p>' } } })
  expect(await pages.request({ ...asked, address })).toMatchObject({ verdict: 'pass' })

  // The given text wins over the disk, where the file still says One. The new load also takes a
  // new generation, so the stop below with the first number is ignored.
  const second = await editor.loadEditablePage(guest, { path: file, text: '<p>Two</p>', state: 1 })
  expect(guest.state().address).not.toBe(edited)
  await editor.stopEditingPage(guest, first)
  expect(guest.state().address).toContain(PAGE_EDIT_PARAM)
  const [script] = pages.scripts
  script.say(guest, ['page-editor:boot'])
  // The boot answer follows only after the bundle is read and the path is checked, so it has to be
  // waited for.
  await vi.waitFor(() => expect(toEditor(script)).toHaveLength(1))
  expect(toEditor(script)[0]).toMatchObject({ bundle: 'bundle', name: 'a b.html', src: '<p>Two</p>', state: 1 })
  // No such picture is in the folder, so addPicture returns added-a #1.png, and encoding the name
  // for use in a URL gives added-a%20%231.png.
  script.say(guest, { type: 'request', id: 7, request: { ask: 'addPicture', name: 'a #1.png', content: 'AAAA' } })
  await vi.waitFor(() => expect(script.sent.at(-1)?.value).toEqual({ type: 'answer', id: 7, result: { src: 'added-a%20%231.png' } }))
  // If the picture is already there, it isn't copied again.
  writeFileSync(path.join(folder, 'own.png'), 'own')
  // Both contents are three bytes long, so comparing sizes cannot tell them apart. Only the
  // comparison of bytes keeps own.png for the first and adds a copy for the second.
  for (const [id, content, src] of [
    [8, 'own', 'own.png'],
    [9, 'new', 'added-own.png'],
  ] as const) {
    script.say(guest, {
      type: 'request',
      id,
      request: { ask: 'addPicture', name: 'own.png', content: Buffer.from(content).toString('base64') },
    })
    await vi.waitFor(() => expect(script.sent.at(-1)?.value).toEqual({ type: 'answer', id, result: { src } }))
  }
  await editor.stopEditingPage(guest, second)
  expect(guest.state().address).toBe(`${address}?tab=2#end`)
  // This is what Back could do: it reaches an edit address with no edit running. The navigated
  // listener then replaces it with the plain address in a later turn of the event loop.
  await guest.go(edited)
  await vi.waitFor(() => expect(guest.state().address).toBe(withoutPageEditParam(edited)))
})

test('only the page of the file itself can be edited, whatever address its script names, and only in UTF-8', async () => {
  const { address, editor, file, folder, guest } = await openEditor()
  const other = path.join(folder, 'other.html')
  // In UTF-8, 0xe9 opens a three-byte character, so at the end of the file it is invalid.
  writeFileSync(other, Buffer.from([0x3c, 0x70, 0x3e, 0xe9]))
  await guest.load(address)
  // The address changes without a new document being loaded. The editor goes by the document, so
  // it waits up to 3000 ms for the right one and then refuses.
  guest.moveWithin(`file://${other}`)
  await expect(editor.loadEditablePage(guest, { path: other })).rejects.toThrow('That page is not showing this file')
  await guest.load(`file://${other}`)
  await expect(editor.loadEditablePage(guest, { path: other })).rejects.toThrow('This page is not UTF-8 text')
  // Truncating to a greater length pads the file with zeros. The invalid byte is still there, so
  // this message shows that size is checked before encoding.
  truncateSync(other, 60_000_000)
  await expect(editor.loadEditablePage(guest, { path: other })).rejects.toThrow('This page is too large to edit here')
  expect(guest.state().address).toBe(`file://${other}`)
  await guest.load(address)
  await editor.loadEditablePage(guest, { path: file })
})

test('a page can be edited that is only on its way to the file', async () => {
  const { address, editor, file, folder, guest } = await openEditor()
  await guest.load(`file://${folder}/before.html`)
  // Not awaited on purpose: the edit must already be waiting when the next line loads the file's
  // page.
  const editing = editor.loadEditablePage(guest, { path: file })
  await guest.load(address)
  await editing
  expect(guest.state().address).toContain(PAGE_EDIT_PARAM)
})

test('an agent cannot type or click where the person is editing', async () => {
  const { address, editor, entry, file, guest } = await openEditor()
  const road = async () => 'sent'
  const press = () =>
    sendInput({ entry, frame: undefined, logger: silentLogger, method: 'Input.dispatchKeyEvent', params: { type: 'keyDown' }, road })
  await guest.load(address)
  const generation = await editor.loadEditablePage(guest, { path: file })
  await expect(press()).rejects.toThrow('The person is editing this page. Change its file instead.')
  await editor.stopEditingPage(guest, generation)
  // Set after the stop, which still needs the handler from openEditor to carry out its
  // location.replace.
  guest.onCommand(() => ({ result: { value: true } }))
  expect(await press()).toBe('sent')
})

test('only the edited page itself gets answers', async () => {
  const { address, editor, file, guest, pages } = await openEditor({ readBundle: () => Promise.reject(new Error('gone')) })
  const heard: unknown[] = []
  editor.news.subscribe('message', ({ message }) => heard.push(message))
  await guest.load(address)
  const [script] = pages.scripts
  // No edit is running yet, so this question gets no answer, not even later.
  script.say(guest, ['page-editor:boot'])
  await editor.loadEditablePage(guest, { path: file })
  const save = { type: 'request', id: 1, request: { ask: 'save', text: 'x', baseVersion: '', state: null } }
  for (const value of [['page-editor:boot'], save]) script.say(guest, value, { id: 'inner', isMain: false })
  // Silence cannot be polled for, so the test gives a wrong answer 20 ms to appear.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect([toEditor(script), heard]).toEqual([[], []])
  script.say(guest, ['page-editor:boot'])
  await vi.waitFor(() => expect(heard).toEqual([{ type: 'failed', reason: 'The editor is not built.' }]))
  await guest.go('http://site.test/')
  // Leaving the page ended its edit. A save is published without waiting for anything, so the
  // count can be checked at once.
  script.say(guest, save)
  expect(heard).toHaveLength(1)
})
