/*
 * Checks that saving a document changes the source of edited words only and leaves escapes,
 * formulas and citations elsewhere as the file had them. Each test loads Markdown as a disk state,
 * shows its document in a headless editor, dispatches transactions and compares the spliced body
 * with the text it expects. The random test keeps a list of words for each block beside the
 * document and applies every edit to both, so the list predicts the file without asking the sync
 * code.
 */
import { history, undo } from '@milkdown/kit/prose/history'
import type { Node } from '@milkdown/kit/prose/model'
import { $prose } from '@milkdown/kit/utils'
import { expect, it } from 'vitest'
import { codeBlockWithInfo } from '../code-and-html/code-block-schema.ts'
import { formulas } from '../code-and-html/formulas.ts'
import { createDocSync } from './doc-sync.ts'
import { headlessEditor } from './headless-editor.fixture.ts'
import { seeded } from './random-documents.fixture.ts'

/**
 * One blank line separates the blocks and none occurs inside a block, because the random test
 * splits at blank lines and expects one child of the document for each piece.
 */
const MANUSCRIPT = String.raw`# Tides \& currents in H~2~O

The flux $\int f\,dt$ grows with $a_1 * b_1$ and $\{x_i\}_{i=1}^n$, as others found [@smith2020, p.~33; @doe_1999] in their work.

See Fig.~3 and [-@lee2021, pp. 3--5], where ~20 or ~30 boats\_a lay by 2\*3 buoys[^one] for $5 a day and **$6** a night, see p\. 5.

$$
E = m c^2
- \frac{a_1}{b}
$$ {#eq:one}

As *we said* in \[sic\] @eq:one, H$_2$O and CO~2~ weigh 1\,000 kg at 5$\times$5 points[^two] of the
wrapped grid, ***so*** we go on with $\alpha_i \* \beta$ below the line.

> Quoted with $x_1$ and $x_2$, says \@doe in his book.

- A first item of $\mu_0$ here
- and \#2 of p.~4 there

| Name | Value now |
| - | - |
| $\|v\|$ here | ~3 m\_s |

The last one has \$5 and \~ and a \* star with <b>bold</b> words.

[^one]: See $\phi_*$ in *Tides*, p.~3.

[^two]: And \_there\_ too.
`

/**
 * Spacing is dropped, so the blank line that a split adds, or a space left at the end of a
 * paragraph, doesn't count as a change.
 */
const wordsOf = (text: string) => text.split(/\s+/).filter(Boolean)

it.each([
  ['a typed formula', 'a b\n', '$x_1\\,y_2$ ', 'a $x_1\\,y_2$ b\n'],
  ['a typed formula in a table', '| a b |\n| - |\n| c |\n', '$|x|$ ', '| a \\$\\|x\\|$ b |\n| - |\n| c |\n'],
  ['dollars around other marks', 'a *b* c$ d\n', '$x ', 'a \\$x *b* c$ d\n'],
  ['money', 'a b\n', '$5 and $6 ', 'a $5 and $6 b\n'],
  ['tildes', 'a b\n', '~20 or ~30 ', 'a ~20 or ~30 b\n'],
  ['letters beside a backslash', 'a \\#b\n', '#', 'a #\\#b\n'],
])('%s keep their letters', async (_, text, typed, saved) => {
  const { editor, show, view } = await headlessEditor()
  const sync = createDocSync(editor)
  const disk = sync.loadDisk(text, '0')
  show(sync.documentOf(disk))
  let place = 0
  // The position found is the one before the text, so adding 2 leads past the a and its space. In
  // a paragraph a b, the text starts at 1 and the typing goes in at 3.
  view.state.doc.descendants((node, at) => {
    if (node.text?.startsWith('a ')) place = at + 2
  })
  view.dispatch(view.state.tr.insertText(typed, place))
  const body = sync.splicedBody(disk)
  expect(body).toBe(saved)
  expect(sync.loadDisk(body, '1').nodes.map(({ node }) => node.textContent)).toEqual(
    view.state.doc.children.map((node) => node.textContent),
  )
})

it('keeps the backslashes that another program adds or removes while the document is open', async () => {
  const { editor, show, view } = await headlessEditor()
  const sync = createDocSync(editor)
  const disk = sync.loadDisk('a_b one\n\nc\\_d two\n', '0')
  show(sync.documentOf(disk))
  const { next } = sync.merge(disk, 'a\\_b one\n\nc_d two\n', '1', () => {})
  // Both paragraphs hold 7 letters, so 8 is the end of the first one's text. The size, 18, is read
  // before the x goes in, and once it's in, 18 is the end of the second one's text.
  view.dispatch(view.state.tr.insertText('x', 8).insertText('y', view.state.doc.content.size))
  expect(sync.splicedBody(next)).toBe('a\\_b onex\n\nc_d twoy\n')
})

it('random edits, splits, moves, copies and undos in a manuscript change only the words that were edited', async () => {
  // With a negative delay, even two transactions in the same millisecond get undo steps of their
  // own, so one undo matches one entry of the before stack.
  const undoable = $prose(() => history({ newGroupDelay: -1 }))
  const { editor, show, view } = await headlessEditor([codeBlockWithInfo, formulas, undoable].flat())
  const sync = createDocSync(editor)
  const start = (index: number) => view.state.doc.children.slice(0, index).reduce((at, { nodeSize }) => at + nodeSize, 0)

  for (let seed = 0; seed < 50; seed++) {
    const random = seeded(seed)
    let disk = sync.loadDisk(MANUSCRIPT, '0')
    show(sync.documentOf(disk))
    /** The words of each block, as they must be in the file. */
    let blocks = MANUSCRIPT.trim().split('\n\n').map(wordsOf)
    expect(view.state.doc.childCount).toBe(blocks.length)
    const before: (typeof blocks)[] = []

    /** A plain word of a block, and its place in the document. */
    const pickWord = (index: number) => {
      const found: { word: string; at: number }[] = []
      view.state.doc.child(index).descendants((node: Node, at) => {
        if (!node.isText || node.marks.length) return
        // A word qualifies only if it occurs once in the block's list, so that the edit in the
        // document and the one in the list surely hit the same word.
        for (const { index: from, 0: word } of node.text!.matchAll(/(?<=^| )[a-z]{2,}(?= )/g))
          if (blocks[index].filter((other) => other === word).length === 1) found.push({ word, at: start(index) + 1 + at + from })
      })
      return found.length ? random.pick(found) : undefined
    }

    const steps: string[] = []
    for (let round = 0; round < 12; round++) {
      const { doc, tr } = view.state
      const index = random.below(doc.childCount)
      const block = doc.child(index)
      const now = blocks.map((words) => [...words])
      const picked = pickWord(index)
      const kind = random.pick(['edit', 'edit', 'split', 'move', 'copy', 'undo'])
      const isSingle = !/_list|definition/.test(block.type.name)
      if (kind === 'undo' && before.length) {
        undo(view.state, (tr) => view.dispatch(tr))
        blocks = before.pop()!
      } else {
        if (kind === 'edit' && picked) {
          tr.insertText('x', picked.at + 1)
          now[index] = now[index].map((word) => (word === picked.word ? `${word[0]}x${word.slice(1)}` : word))
        } else if (kind === 'split' && picked && block.type.name === 'paragraph' && picked.at > start(index) + 1) {
          tr.split(picked.at)
          const at = now[index].indexOf(picked.word)
          now.splice(index, 1, now[index].slice(0, at), now[index].slice(at))
        } else if (kind === 'move') {
          const to = random.below(doc.childCount - 1)
          tr.delete(start(index), start(index) + block.nodeSize)
          const place = tr.doc.children.slice(0, to).reduce((at, { nodeSize }) => at + nodeSize, 0)
          tr.insert(place, block)
          // The inner splice is an argument and runs first, so the target index counts the blocks
          // without the moved one, as the insertion after the delete does.
          now.splice(to, 0, ...now.splice(index, 1))
        } else if (kind === 'copy' && isSingle) {
          tr.insert(start(index), block)
          now.splice(index, 0, now[index])
        } else continue
        if (tr.doc.eq(doc)) continue
        view.dispatch(tr)
        before.push(blocks)
        blocks = now
      }
      steps.push(`${kind} ${index} ${kind === 'edit' || kind === 'split' ? picked?.word : ''}`)
      const body = sync.splicedBody(disk)
      expect(wordsOf(body), `seed ${seed}: ${steps.join(', ')}`).toEqual(blocks.flat())
      // In about half of the rounds the save isn't recorded, so the next splice has to carry
      // several edits over from an older disk state.
      if (random.chance(0.5)) disk = sync.diskAfterSave(disk, body, '1')
      if (random.chance(0.1)) {
        // The file is opened again.
        disk = sync.loadDisk(body, '1')
        show(sync.documentOf(disk))
        // The stored word lists belong to the document before it was opened again, so no undo may
        // reach back past this point.
        before.length = 0
      }
    }
  }
})
