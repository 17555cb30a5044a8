/*
 * Tests the merge plan on random lists of block keys. Each run derives the person's and the file's
 * version from one base, applies the planned operations by hand, and checks that the person's
 * blocks all survive in order and that the plan reports each block of the file that is absent.
 */
import { expect, it } from 'vitest'
import { planMerge } from './plan-merge.ts'
import { seeded } from './random-documents.fixture.ts'

it('lets in every new block of the file in its order, but for one in the place of each that the person has changed, whose own all stay', () => {
  for (let seed = 0; seed < 3000; seed++) {
    const random = seeded(seed)
    const words = (who: string) => `paragraph("${['the old boat ', 'a letter ', ''][random.below(3)]}${who}${random.below(1e6)}")`
    // A block is replaced by 0 to 3 new ones with a chance of 1 in often, so 1 rewrites every
    // block.
    const edit = (blocks: readonly string[], who: string, often: number) =>
      blocks.flatMap((block) => (random.below(often) ? [block] : Array.from({ length: random.below(4) }, () => words(who))))
    const base = Array.from({ length: random.below(9) }, () => words('base '))
    const [ours, theirs] = [edit(base, 'ours ', 4), edit(base, 'theirs ', 1 + random.below(3))]

    const plan = planMerge(base, ours, theirs)
    const merged = ours.map((block) => [block])
    // One slot before each of the person's blocks and one after the last, so insertions don't
    // shift the indexes that later operations use.
    const inserted = Array.from({ length: ours.length + 1 }, (): string[] => [])
    for (const { from, nodes, to } of plan.ops) {
      const blocks = theirs.slice(...nodes)
      if (from === to) inserted[from].push(...blocks)
      else merged.splice(from, to - from, blocks, ...Array.from({ length: to - from - 1 }, () => []))
    }
    const result = inserted.flatMap((blocks, i) => [...blocks, ...(merged[i] ?? [])])
    const what = JSON.stringify({ base, ours, theirs, result })
    const by = (who: string, blocks: readonly string[]) => blocks.filter((block) => block.includes(who))
    expect(by('ours', result), `${what}`).toEqual(by('ours', ours))
    const missing = by('theirs', theirs).filter((block) => !result.includes(block))
    expect(by('theirs', result), `${what}`).toEqual(by('theirs', theirs).filter((block) => !missing.includes(block)))
    const leftOut = [...plan.contested.map(({ theirs: at }) => theirs[at]), ...plan.leftOut.flatMap((range) => theirs.slice(...range))]
    expect(missing.toSorted(), `${what}`).toEqual(leftOut.toSorted())
    // Each base block that the person changed or removed may cost the file one block at most.
    expect(missing.length, `${what}`).toBeLessThanOrEqual(base.filter((block) => !ours.includes(block)).length)
  }
})
