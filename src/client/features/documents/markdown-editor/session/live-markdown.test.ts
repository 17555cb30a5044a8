/*
 * Checks that a Markdown document and its file lose nothing while a person types and other
 * programs write the same file. `open` builds the setting: a file in a temporary folder, an editor
 * without a page, and a live session between the two. Typing goes through a wrapped `dispatch`,
 * which tells the session of the edit; another program's text goes to the disk, and `pull` brings
 * it into the document. `flush` then writes what is unsaved, so a test compares the file only
 * after it. The expected texts are derived from the starting text by replacement, so a change to
 * any other character fails too.
 */
import type { MilkdownPlugin } from '@milkdown/kit/ctx'
import { TextSelection } from '@milkdown/kit/prose/state'
import { mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { filesOnDisk as files } from '../../../../../../main/files/text/files-on-disk.fixture.ts'
import type { SaveStatus } from '../../../../common/files/live/save-queue.ts'
import type { TextFiles } from '../../../../common/files/live/text-files.ts'
import type { UnsavedEdits } from '../../../../common/files/live/unsaved-edits.ts'
import { imageTagsPlugin, imageWithWidth } from '../insertions/image-node.ts'
import { createDocSync } from '../sync/doc-sync.ts'
import { headlessEditor } from '../sync/headless-editor.fixture.ts'
import { createLiveMarkdown, type LiveMarkdown, type TakenIn } from './live-markdown.ts'

vi.mock('../../../../common/base/window-logger.ts', () => ({ logger: { error: () => {} } }))

/** A Markdown file on disk and the editor's document, without a page. */
async function open(content: string, given: Partial<TextFiles> = {}, plugins: MilkdownPlugin[] = []) {
  // A folder of its own for every call keeps tests, and two sessions within one test, away from
  // each other's files.
  const folder = mkdtempSync(path.join(tmpdir(), 'tesselwick-live-'))
  const hostPath = path.join(folder, 'notes.md')
  writeFileSync(hostPath, content)
  const { editor, show, view } = await headlessEditor(plugins)
  let live: LiveMarkdown | undefined
  const shown = {
    get state() {
      return view.state
    },
    // Does what the editor's `changes` plugin does on a page. Merges are dispatched here as well,
    // and `live` ignores those itself while it is merging. Before `live` is set, there is nobody
    // to tell.
    dispatch(transaction: Parameters<typeof view.dispatch>[0]) {
      view.dispatch(transaction)
      if (transaction.docChanged) live?.edited()
    },
  }
  const sync = createDocSync({
    ...editor,
    // Fails for a marked text, so that a test can see what happens to a version that can't be
    // parsed. The message becomes the detail of the error status.
    parseTree(markdown) {
      if (markdown.includes(UNREADABLE)) throw new Error('too deep')
      return editor.parseTree(markdown)
    },
    view: () => shown,
  })
  const initial = await files.read(hostPath)
  const state = sync.loadDisk(initial.content, initial.version)
  // The document must be shown before the session begins. Otherwise its blocks would differ from
  // those of `state`, and the session would take the file for changed by the person.
  show(sync.documentOf(state))
  const statuses: (SaveStatus | `error: ${string}`)[] = []
  const external: TakenIn[] = []
  const frontMatter: string[] = []
  let writes = 0
  let kept: UnsavedEdits | undefined
  // Assigned twice on purpose: `dispatch` was created earlier and reaches the session through
  // `live`, while `begun` is known to be defined in the functions below.
  const begun = (live = createLiveMarkdown({
    disk: state,
    files: {
      ...files,
      ...given,
      write(save) {
        // Counts before writing, so a write that fails is counted as a try.
        writes++
        return (given.write ?? files.write)(save)
      },
    },
    hostPath,
    keeper: {
      // Holds the last kept edits in memory instead of storing them. What `edits` returns replaces
      // the defaults before it.
      keep: (edits) => (kept = { hostPath, baseVersion: '', edits: [], ...edits() }),
      refused() {},
      forget: () => (kept = undefined),
      end() {},
    },
    onExternalChange: (change) => external.push(change),
    onFrontMatter: (text) => frontMatter.push(text),
    onStatus: (status, detail) => statuses.push(status === 'error' ? `error: ${detail}` : status),
    onUnsaveable: () => {},
    screen: {
      composed: async () => {},
      doc: () => view.state.doc,
      flushTyping() {},
      isComposing: () => false,
      tag() {},
      withDrafts: () => undefined,
    },
    sync,
  }))
  // The session ends first, because it may still use the file that is deleted next.
  onTestFinished(async () => {
    await begun.destroy()
    rmSync(folder, { recursive: true, force: true })
  })
  return {
    external,
    frontMatter,
    hostPath,
    live: begun,
    statuses,
    kept: () => kept,
    writes: () => writes,
    onDisk: () => readFileSync(hostPath, 'utf8'),
    shown: () => view.state.doc.textBetween(0, view.state.doc.content.size, '\n'),
    /** Types after the first occurrence of a text, over its last `over` letters. */
    type: (after: string, words: string, { over = 0 } = {}) => {
      // A text's position is that of its text node plus the offset in it. In `NOTES`, the heading
      // takes 0 to 5 and the paragraph's text starts at 6, so "two " gives 6 + 0 + 4 = 10.
      let place = -1
      view.state.doc.descendants((node, at) => {
        // Searches one text node at a time, so a text that runs from plain into bold letters isn't
        // found.
        const found = node.text?.indexOf(after) ?? -1
        if (place < 0 && found >= 0) place = at + found + after.length
      })
      if (place < 0) throw new Error(`“${after}” is not in the document`)
      const { tr } = view.state
      // With `over`, the selection covers the letters before the place, and the insertion replaces
      // them: "Soup 4" with "5" over 1 becomes "Soup 5".
      shown.dispatch(tr.setSelection(TextSelection.create(tr.doc, place - over, place)).insertText(words))
    },
    /** Writes the file in one of the ways that other programs use. */
    written: async (next: string) => {
      writeFileSync(`${hostPath}.new`, next)
      renameSync(`${hostPath}.new`, hostPath)
      await begun.pull()
    },
  }
}

/** Makes the parser fail. */
const UNREADABLE = 'UNREADABLE'
/**
 * Underscores for bold and asterisks for items can both be written in another way in Markdown, so
 * the exact comparisons notice a block that was needlessly written anew.
 */
const NOTES = '---\ntitle: Notes\n---\n\n# One\n\ntwo __words__\n\n* three\n* four\n'

test.each([
  ['as it is', NOTES],
  ['from Windows', `\uFEFF${NOTES.replaceAll('\n', '\r\n')}`],
  ['without a last line break', NOTES.trimEnd()],
])('a document %s is not written when it is only read, and typing only changes its own block', async (_, text) => {
  const { live, onDisk, type, writes } = await open(text)
  await live.pull()
  await live.flush()
  expect(writes()).toBe(0)
  type('three', '!')
  await live.flush()
  expect(onDisk()).toBe(text.replace('three', 'three!'))
})

test('addresses of an earlier run’s own server leave the file with the person’s next change, and nothing else moves', async () => {
  const own = `https://files.localhost:47100/${'f0'.repeat(32)}/at`
  const file = `${own}/computer-file/home/ann/a.png?version=5`
  const text = `Go to ![](${own}/site-icon/a.example)[a](https://a.example) __now__\n\n* ![b](${file})\n* <img src="${file}" width="40">\n\nend\n`
  // The pattern needs empty brackets, so it removes the site icon but leaves the picture named
  // "b".
  const clean = text.replace(/!\[\]\([^)]*\)/, '').replaceAll(file, 'file:///home/ann/a.png')
  const { live, onDisk, type, writes, written } = await open(
    text,
    { writingSince: async () => Date.now() },
    [imageTagsPlugin, imageWithWidth].flat(),
  )
  await live.flush()
  expect(writes()).toBe(0)
  type('end', '!')
  await live.flush()
  expect(onDisk()).toBe(clean.replace('end', 'end!'))
  // This program has read what was just saved.
  await written(onDisk().replace('Go', 'Went'))
  type('end!', '?')
  await live.flush()
  expect(onDisk()).toBe(clean.replace('end', 'end!?').replace('Go', 'Went'))
  // One write for each time the person typed. Taking in the other program's text needs none.
  expect(writes()).toBe(2)
})

test('another program’s changes are merged with typed text, and both are saved', async () => {
  const { external, hostPath, live, onDisk, type, written } = await open(NOTES)
  type('two ', 'typed ')
  await written(NOTES.replace('# One', '# The one').replace('* four', '* four\n* five'))
  expect(external).toMatchObject([{ keptYours: false, result: 'merged another edit around your unsaved edits' }])
  await live.flush()
  expect(onDisk()).toBe(NOTES.replace('# One', '# The one').replace('two ', 'two typed ').replace('* four', '* four\n* five'))
  // This program writes before the editor has looked at the disk.
  type('two typed ', 'more ')
  // There is no pull here, so the save itself has to find and take in the newer text.
  writeFileSync(hostPath, onDisk().replace('five', 'FIVE'))
  await live.flush()
  expect(onDisk()).toContain('two typed more __words__')
  expect(onDisk()).toContain('FIVE')
})

test('within a paragraph the person’s text wins, and the notice says so', async () => {
  const { external, live, onDisk, type, written } = await open(NOTES)
  type('two ', 'typed ')
  await written(NOTES.replace('two', 'zwei').replace('One', 'Eins'))
  expect(external).toMatchObject([
    { keptYours: true, result: 'a block you are editing was also changed elsewhere, so your version was kept' },
  ])
  await live.flush()
  expect(onDisk()).toBe(NOTES.replace('two ', 'two typed ').replace('One', 'Eins'))
})

test('properties that both changed keep the person’s value, and new ones are shown to somebody who is not editing them', async () => {
  const { external, frontMatter, live, onDisk, written } = await open(NOTES)
  await written(NOTES.replace('title: Notes', 'title: Theirs'))
  expect(frontMatter).toEqual(['---\ntitle: Theirs\n---\n'])
  live.setFrontMatter('---\ntitle: Mine\n---\n')
  await written(NOTES.replace('title: Notes', 'title: Again'))
  expect(external.at(-1)).toMatchObject({
    keptYours: true,
    result: 'merged another edit; the properties you are editing were also changed elsewhere, so yours were kept',
  })
  await live.flush()
  expect(onDisk()).toBe(NOTES.replace('title: Notes', 'title: Mine'))
  // No second call: the merge kept "Mine", which is what the person already sees.
  expect(frontMatter.slice(1)).toEqual([])
})

test('a program that had not read the last save does not undo it', async () => {
  const { live, onDisk, type, written } = await open(NOTES)
  type('two ', 'typed ')
  live.setFrontMatter('---\ntitle: Mine\n---\n')
  await live.flush()
  // Built from `NOTES`, so it lacks both edits that were just saved. Taken as an ordinary change,
  // it would delete them. The flush after it writes the combined text.
  await written(NOTES.replace('four', 'vier'))
  await live.flush()
  expect(onDisk()).toBe(NOTES.replace('two ', 'two typed ').replace('title: Notes', 'title: Mine').replace('four', 'vier'))
})

test('if another computer changes a line that was just saved, the person’s text stays, and the other is offered', async () => {
  const prices = 'Welcome to all of you.\n\n* Soup 4\n* Tea 1\n\nWe open at noon.\n'
  const { external, live, onDisk, type, written } = await open(prices)
  type('Soup 4', '5', { over: 1 })
  type('noon', ' sharp')
  await live.flush()
  const theirs = prices.replace('Soup 4', 'Soup 6').replace('noon.', 'noon. Bring friends.')
  await written(theirs)
  await live.flush()
  // Nothing of the other text gets in, not even "Bring friends.", which is why the whole of it
  // must be handed over as `refused`.
  expect(onDisk()).toBe('Welcome to all of you.\n\n* Soup 5\n* Tea 1\n\nWe open at noon sharp.\n')
  expect(external).toMatchObject([{ refused: theirs }])
})

test('a program that puts each saved text in order has its way, and one that answers each save alike in the end, too', async () => {
  const { live, onDisk, type, written } = await open(NOTES)
  type('two ', 'typed ')
  await live.flush()
  const own = NOTES.replace('two ', 'two typed ')
  // What the file must hold after each round. The person's text comes back after the first two
  // answers, and the third identical one stays.
  for (const left of [own, own, 'All is new.\n\nReally.\n']) {
    await written('All is new.\n\nReally.\n')
    await live.flush()
    expect(onDisk()).toBe(left)
  }
})

test('unsaved edits are kept, and restored in the file around what others wrote since', async () => {
  const write = () => Promise.reject(new Error('ENOSPC: no space left'))
  const full = await open(NOTES, { write })
  full.type('two ', 'typed ')
  await full.live.flush()
  await expect.poll(full.kept).toMatchObject({ base: NOTES })
  expect(full.statuses.at(-1)).toBe('error: ENOSPC: no space left')
  const left = full.kept()
  const next = await open(NOTES.replace('__words__', '__words__ of theirs'))
  // Also fails if nothing was kept, which the last check of this test couldn't tell from edits
  // that the file already has.
  expect(left && next.live.placeLeft(left)).toBeDefined()
  if (left) next.live.putBack(left)
  await next.live.flush()
  expect(next.onDisk()).toBe(NOTES.replace('two __words__', 'two typed __words__ of theirs'))
  expect(left && next.live.placeLeft(left)).toBeUndefined()
})

test('an unreadable text is reported once, and does not delay the next one', async () => {
  const { hostPath, live, onDisk, statuses, type, writes } = await open(NOTES)
  writeFileSync(hostPath, `${NOTES}${UNREADABLE}`)
  type('two ', 'typed ')
  await live.flush()
  expect(statuses.at(-1)).toBe('error: Couldn’t read the new file (too deep)')
  const tries = writes()
  await pause(500)
  // The session remembers the version that failed, and waits for another one instead of trying
  // again.
  expect(writes()).toBe(tries)
  writeFileSync(hostPath, NOTES.replace('four', 'vier'))
  await live.pull()
  await live.flush()
  expect(onDisk()).toBe(NOTES.replace('two ', 'two typed ').replace('four', 'vier'))
})

test.each(['renamed into place', 'emptied and filled'])(
  'while a program rewrites other blocks every 50 ms (%s), neither loses a letter',
  async (way) => {
    const blocks = Array.from({ length: 60 }, (_, i) => `Block ${i} is here.`)
    const { hostPath, live, onDisk, shown, type } = await open(`# Top\n\nhere: \n\n${blocks.join('\n\n')}\n`)
    const until = Date.now() + 3000
    let added = 0
    const program = (async () => {
      while (Date.now() < until) {
        const text = readFileSync(hostPath, 'utf8').replace(`Block ${added} is here.`, `Block ${added} was changed.`)
        // The program takes a while after reading.
        await pause(added % 3)
        if (way === 'renamed into place') {
          writeFileSync(`${hostPath}.new`, text)
          renameSync(`${hostPath}.new`, hostPath)
        } else writeFileSync(hostPath, text)
        // This way empties the file before filling it, so a reader may see it cut short.
        added++
        await pause(50)
      }
    })()
    let typed = ''
    const person = (async () => {
      while (Date.now() < until) {
        const letter = 'abcdefghij'.charAt(typed.length % 10)
        // Markdown drops the space at the end of "here: ", so the first letter brings its own: "
        // a" goes after "here:", then "b" after "here: a".
        type(`here:${typed && ' '}${typed}`, typed ? letter : ` ${letter}`)
        typed += letter
        await pause(20)
      }
    })()
    const watch = (async () => {
      while (Date.now() < until) {
        await live.pull()
        await pause(50)
      }
    })()
    await Promise.all([program, person, watch])
    // The pull takes in the program's last text, and the flush then writes the last letters around
    // it.
    await live.pull()
    await live.flush()
    // The line break right after the letters makes sure that none was doubled at the end.
    expect(shown()).toContain(`here: ${typed}\n`)
    expect(onDisk()).toContain(`here: ${typed}\n`)
    const lost = Array.from({ length: Math.min(60, added) }, (_, i) => i).filter((i) => !onDisk().includes(`Block ${i} was changed.`))
    expect(lost).toEqual([])
  },
)

test.each([
  ['typed', false],
  ['saved', true],
])('what was just %s survives a text that a sync service brings in halves', async (_, isSaved) => {
  const notes = 'Soup old\n\nTea\n\nNote a\n\nNote b\n\nNote c\n\nNote d\n'
  const { live, onDisk, type, written } = await open(notes)
  type('Note b', ' mine')
  if (isSaved) await live.flush()
  const theirs = notes.replace('old', 'new')
  // Ends in the middle of a word, at "Tea" and then "No". The block that the person typed in is
  // missing from this half, which must not count as deleting it.
  await written(theirs.slice(0, theirs.indexOf('te a')))
  type('Note b mine', '!')
  await pause(400)
  await written(theirs)
  await live.flush()
  expect(onDisk()).toBe(theirs.replace('Note b', 'Note b mine!'))
})
