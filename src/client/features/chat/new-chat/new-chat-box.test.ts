import { createStore } from 'jotai'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { applyDraftOpsAtom, draftsAtom } from '../../../common/base/drafts.ts'
import { draftGroupOf, newTabHrefOf } from '../../../../shared/tab-groups.ts'
import { NO_WINDOW_TABS } from '../../../common/tabs/model/group-model.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { bindBox } from './boxes.ts'
import { createNewChatBox } from './new-chat-box.ts'

vi.mock('../../../common/base/rpc/client.ts', () => ({ rpcClient: {} }))
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A tab's box as its screen uses it: its content, and the resulting address. */
function openBox(draftId?: string) {
  const store = createStore()
  store.sub(draftsAtom, () => {})
  void store.set(
    applyDraftOpsAtom,
    store.get(draftsAtom).map(({ id }) => ({ type: 'remove', id })),
  )
  let address = draftId
  const box = createNewChatBox({ store, tabId: 'tab', replaceAddress: (id) => (address = id ?? undefined) })
  let shown = box.open(address)
  const look = () => {
    shown = box.follow(address) ?? shown
    return shown.prompt
  }
  return {
    box,
    look,
    store,
    address: () => address,
    goTo: (draft: string | undefined) => {
      address = draft
      return look()
    },
    type: (prompt: string) => {
      shown = { prompt, items: [] }
      box.keep(shown)
    },
    drafts: () => store.get(draftsAtom).map(({ id, words }) => [id, words]),
  }
}

test('the first text becomes a draft with its own address, and emptying the box deletes it', async () => {
  const { address, drafts, look, type } = openBox()
  type('Half a')
  type('Half a thought')
  expect(drafts()).toEqual([])
  await vi.advanceTimersByTimeAsync(300)
  expect(drafts()).toEqual([[address(), 'Half a thought']])
  expect(look()).toBe('Half a thought')
  type('')
  await vi.advanceTimersByTimeAsync(300)
  expect([drafts(), address(), look()]).toEqual([[], undefined, ''])
})

test('words from a link are the person’s own once they write on', async () => {
  const { goTo, store, type } = openBox()
  void store.set(applyDraftOpsAtom, [{ type: 'create', draft: { id: 'begun', words: 'Hi', createdAt: 1, updatedAt: 1, isFromLink: true } }])
  goTo('begun')
  expect(store.get(draftsAtom)).toMatchObject([{ isFromLink: true }])
  type('Hi Anna')
  await vi.advanceTimersByTimeAsync(300)
  expect(store.get(draftsAtom)).toEqual([expect.not.objectContaining({ isFromLink: true })])
})

test('emptying the box closes nothing beside it, not even an empty tab', async () => {
  const { address, drafts, store, type } = openBox()
  type('Half a thought')
  await vi.advanceTimersByTimeAsync(300)
  const group = draftGroupOf(address() ?? '')
  store.set(windowTabsAtom, { ...NO_WINDOW_TABS, tabs: [{ id: 'new', kind: 'screen', href: newTabHrefOf(group), group }] })
  type('')
  await vi.advanceTimersByTimeAsync(300)
  expect(drafts()).toEqual([[address(), '']])
})

test('text typed a moment ago goes into the draft that is created for the content beside it', async () => {
  const { drafts, goTo, look, store, type } = openBox()
  type('Half a')
  void store.set(applyDraftOpsAtom, [{ type: 'create', draft: { id: 'begun', words: '', createdAt: 1, updatedAt: 1 } }])
  bindBox(store, 'tab', 'begun')
  expect([look(), goTo('begun')]).toEqual(['Half a', 'Half a'])
  await vi.advanceTimersByTimeAsync(300)
  expect(drafts()).toEqual([['begun', 'Half a']])
})

test('a tab that navigates away leaves its text in the draft, saved or not, and finds it when it returns', async () => {
  const { address, drafts, goTo, look, type } = openBox()
  type('First')
  await vi.advanceTimersByTimeAsync(300)
  const first = address()
  look()
  type('First, longer')
  expect(goTo(undefined)).toBe('')
  type('Second')
  expect(goTo(first)).toBe('First, longer')
  await vi.advanceTimersByTimeAsync(300)
  expect(drafts().map(([, words]) => words)).toEqual(['First, longer', 'Second'])
  expect(look()).toBe('First, longer')
})

test('text dictated after the box is gone still goes into its draft, and does not change the tab', async () => {
  const { address, box, drafts, type } = openBox()
  box.close()
  type('Spoken')
  type('Spoken on')
  await vi.advanceTimersByTimeAsync(300)
  expect([drafts().map(([, words]) => words), address()]).toEqual([['Spoken on'], undefined])
})

test('text typed a moment ago stays in its draft when another new chat is started', async () => {
  const { box, drafts, look, type } = openBox()
  type('First')
  expect(box.beginAnother().prompt).toBe('')
  type('Second')
  await vi.advanceTimersByTimeAsync(300)
  expect(look()).toBe('Second')
  expect(drafts().map(([, words]) => words)).toEqual(['First', 'Second'])
})

test('if two windows write to the same draft at the same moment, everything is kept', async () => {
  const { drafts, look, store, type } = openBox()
  type('Hello')
  await vi.advanceTimersByTimeAsync(300)
  look()
  type('Hello, you')
  void store.set(applyDraftOpsAtom, [{ type: 'update', id: String(drafts()[0][0]), set: { words: 'Hello, all' } }])
  expect(look()).toBe('Hello, you')
  await vi.advanceTimersByTimeAsync(300)
  expect(look()).toBe('Hello, you')
  expect(drafts().map(([, words]) => words)).toEqual(['Hello, all', 'Hello, you'])
})

test('a file that another window adds or removes is updated here too, next to those that only this box has', async () => {
  const { box, drafts, store } = openBox()
  const file = (name: string) => ({ type: 'file' as const, id: name, name, path: `/a/${name}` })
  const pasted = { type: 'file' as const, id: 'pasted', name: 'image.png', content: 'eA==' }
  const names = () => box.follow(String(drafts()[0][0]))?.items.map(({ id }) => id)
  for (const prompt of ['Compare', 'Compare these']) {
    box.keep({ prompt, items: [file('one'), pasted] })
    await vi.advanceTimersByTimeAsync(300)
  }
  const attach = (...attached: string[]) =>
    store.set(applyDraftOpsAtom, [
      {
        type: 'update',
        id: String(drafts()[0][0]),
        set: { attached: attached.map((name) => ({ kind: 'file' as const, path: `/a/${name}` })) },
      },
    ])
  void attach('one', 'two')
  expect(names()).toEqual(['one', '/a/two', 'pasted'])
  void attach('two')
  expect(names()).toEqual(['/a/two', 'pasted'])
})

test('a file attached just before a failed send comes back with the draft', async () => {
  const { box, look, store, type } = openBox()
  type('Compare')
  await vi.advanceTimersByTimeAsync(300)
  look()
  const content = { prompt: 'Compare', items: [{ type: 'file' as const, id: 'one', name: 'one', path: '/a/one' }] }
  box.keep(content)
  await box.draftToSend(content)
  expect(store.get(draftsAtom)[0].attached).toEqual([{ kind: 'file', path: '/a/one' }])
})

test('text is saved while a person continues writing, and stays in the box if it cannot be saved', async () => {
  const { drafts, look, store, type } = openBox()
  for (let letters = 1; letters <= 30; letters++) {
    type('a'.repeat(letters))
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(String(drafts()[0][1]).length).toBeGreaterThan(15)
  await vi.advanceTimersByTimeAsync(300)
  look()
  const { set } = store
  const failing = ((target: unknown, ...args: never[]) =>
    target === applyDraftOpsAtom ? Promise.reject(new Error('No connection')) : set(target as never, ...args)) as typeof set
  vi.spyOn(store, 'set').mockImplementation(failing)
  type('Longer')
  await vi.advanceTimersByTimeAsync(300)
  expect(look()).toBe('Longer')
})

test('text that is being saved stays if the draft arrives late, and text sent elsewhere disappears', async () => {
  const { drafts, goTo, look, store, type } = openBox('late')
  const create = (id: string, words: string) =>
    store.set(applyDraftOpsAtom, [{ type: 'create', draft: { id, words, createdAt: 1, updatedAt: 1 } }])
  type('Mine')
  void create('late', 'Late')
  expect(look()).toBe('Mine')
  await vi.advanceTimersByTimeAsync(300)
  expect(look()).toBe('Mine')
  expect(drafts().map(([, words]) => words)).toEqual(['Late', 'Mine'])

  expect(goTo('late')).toBe('Late')
  void store.set(applyDraftOpsAtom, [{ type: 'update', id: 'late', set: { words: 'Changed in another window' } }])
  expect(look()).toBe('Changed in another window')
  void store.set(applyDraftOpsAtom, [{ type: 'sent', id: 'late' }])
  expect(look()).toBe('')
})

test('if another computer has changed or sent the draft, the box keeps its text with the draft that has it now', async () => {
  const { address, look, store, type } = openBox()
  type('An hour of writing')
  await vi.advanceTimersByTimeAsync(300)
  for (const [id, words] of [
    ['apart', ''],
    ['again', undefined],
  ] as const) {
    const draft = { id, words: 'An hour of writing', createdAt: 1, updatedAt: 1 }
    const before = address() ?? ''
    void store.set(applyDraftOpsAtom, [
      words === undefined ? { type: 'remove', id: before } : { type: 'update', id: before, set: { words }, at: 2 },
      { type: 'create', draft },
    ])
    expect([look(), address()]).toEqual(['An hour of writing', id])
  }
})
