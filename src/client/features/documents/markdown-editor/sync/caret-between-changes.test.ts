import type { Node } from '@milkdown/kit/prose/model'
import { TextSelection } from '@milkdown/kit/prose/state'
import { beforeAll, expect, test } from 'vitest'
import { createDocSync } from './doc-sync.ts'
import { headlessEditor } from './headless-editor.fixture.ts'

let editor: Awaited<ReturnType<typeof headlessEditor>>
beforeAll(async () => {
  editor = await headlessEditor()
})

const CAFE = 'The shop opens at nine. We deploy on'
// The person has paused behind “We deploy on”. An agent changes words on both sides of it, or before it and adds a block below.
test.each([
  ['a name twice in one paragraph', `${CAFE}, when the shop is quiet.\n`, (text: string) => text.replaceAll('shop', 'store')],
  ['a name in this paragraph and the next', `${CAFE}\n\nThe shop closes.\n`, (text: string) => text.replaceAll('shop', 'store')],
  [
    'a word, and a section below it',
    `${CAFE}\n\n## Later\n`,
    (text: string) => text.replace('shop', 'store').replace('## L', '## Packages\n\nRun it.\n\n## L'),
  ],
  [
    'a ticked task, and a line below the list',
    '- [ ] One\n- [ ] We deploy on\n',
    (text: string) => `${text.replace('[ ]', '[x]')}\nRun it.\n`,
  ],
])('whoever pauses in a sentence goes on in it after an agent changed %s', (_, text, edit) => {
  const sync = createDocSync(editor.editor)
  const disk = sync.loadDisk(text, '1')
  editor.show(sync.documentOf(disk))
  let place = -1
  editor.view.state.doc.descendants((node: Node, at) => {
    const found = node.text?.indexOf('deploy on') ?? -1
    if (found >= 0) place = at + found + 'deploy on'.length
  })
  const { tr, doc } = editor.view.state
  editor.view.dispatch(tr.setSelection(TextSelection.create(doc, place)))

  const changed = edit(text)
  const { next } = sync.merge(disk, changed, '2', () => {})
  editor.view.dispatch(editor.view.state.tr.insertText(' Monday'))
  expect(sync.splicedBody(next)).toBe(changed.replace('deploy on', 'deploy on Monday'))
})
