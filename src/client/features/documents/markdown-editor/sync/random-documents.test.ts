import { expect, it } from 'vitest'
import { keyOf, meaningOf, writtenLines } from './block-keys.ts'
import { createDocSync } from './doc-sync.ts'
import { headlessEditor } from './headless-editor.fixture.ts'
import { randomEdit, randomMarkdown, seeded } from './random-documents.fixture.ts'

/** Enough to find a fault that affects one document in fifty, in a few seconds. */
const DOCUMENTS = 50

it('saves random edits of random files without changing any other byte, and reads them back', async () => {
  const { editor, show, view } = await headlessEditor()
  const sync = createDocSync(editor)
  for (let seed = 0; seed < DOCUMENTS; seed++) {
    const random = seeded(seed)
    const text = randomMarkdown(random, 1 + random.below(6))
    let disk = sync.loadDisk(text, '0')
    show(sync.documentOf(disk))
    expect(sync.splicedBody(disk), `opening file ${seed} changes nothing`).toBe(disk.body)

    for (let round = 0; round < 2; round++) {
      const edit = randomEdit(random, view.state)
      if (!edit) continue
      view.dispatch(edit)
      const blocks = view.state.doc.children
      const body = sync.splicedBody(disk)
      const what = `file ${seed}, edit ${round}: ${JSON.stringify([disk.body, body])}`

      const changed = blocks.flatMap((block, i) => (disk.nodes[i] && keyOf(block) === keyOf(disk.nodes[i].node) ? [] : [i]))
      const group = blocks.length === disk.nodes.length && changed.length === 1 ? disk.nodes[changed[0]].group : undefined
      const around =
        group && meaningOf(blocks[changed[0]]) ? [disk.body.slice(0, group.start).trimEnd(), disk.body.slice(group.end)] : ['', '']
      expect([body.startsWith(around[0]), body.endsWith(around[1])], `${what}`).toEqual([true, true])
      const next = sync.diskAfterSave(disk, disk.fm + body, '1')
      const fresh = sync.loadDisk(disk.fm + body, '1')
      const places = (state: typeof fresh) => state.groups.map(({ start, end, first, size, defs }) => ({ start, end, first, size, defs }))
      expect(writtenLines(fresh.nodes.map(({ node }) => node)), `${what}`).toEqual(writtenLines(blocks))
      expect(places(next), `${what}`).toEqual(places(fresh))
      expect(sync.splicedBody(next), `saved again, ${what}`).toBe(body)
      disk = next
    }
  }
})
