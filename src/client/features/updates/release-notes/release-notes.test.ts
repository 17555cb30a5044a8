/*
 * Tests the two pure steps behind the release notes: `planPage`, which sorts releases into groups,
 * and the parser that splits a Markdown body into features, their media and the remaining text. No
 * component is rendered, and the time is passed in, so the results don't depend on the clock.
 */
import { expect, test } from 'vitest'
import type { Release } from '../../../../shared/updates.ts'
import { planPage } from './plan-page.ts'
import { detailOf, mediaOf, whatsNewOf } from './whats-new.ts'

const PUBLISHED = '2026-11-02T08:00:00Z'
const release = (version: string, body = ''): Release => ({ version, publishedAt: PUBLISHED, body })
const releases = ['2.4', '2.3', '2.2', '2.1', '2.0'].map((version) => release(version))
const BUCKET = 'https://media.example/whats-new'

// After the versions come the expected current, newer, full, fresh, folded and staged. In the
// first row 2.2 is at index 2 and 2.0 at index 4. As 4 > 2 + 1, the full releases are those at 2
// and 3, and 2.4 is left out of the newer ones because it is staged. In the last row 9.9 isn't in
// the list, so index 0 is used and there is no current version.
test.each([
  [{ current: '2.2', since: '2.0', staged: '2.4' }, '2.2', '2.3', '2.2 2.1', true, '2.0', '2.4'],
  [{ current: '2.2', since: '2.1', staged: '2.4' }, '2.2', '2.3', '2.2', false, '2.1 2.0', '2.4'],
  [{ current: '2.2', since: '2.4' }, '2.2', '2.4 2.3', '2.2', false, '2.1 2.0', undefined],
  [{ current: '2.2', since: '1.0' }, '2.2', '2.4 2.3', '2.2', false, '2.1 2.0', undefined],
  [{ current: '9.9', staged: '3.0' }, undefined, '', '2.4', false, '2.3 2.2 2.1 2.0', undefined],
])('for %j the page shows what is new', (versions, current, newer, full, fresh, folded, staged) => {
  const plan = planPage(releases, versions)
  const names = (list: Release[]) => list.map(({ version }) => version).join(' ')
  expect([plan.current, names(plan.newer), names(plan.full), plan.fresh, names(plan.folded), plan.staged?.version]).toEqual([
    current,
    newer,
    full,
    fresh,
    folded,
    staged,
  ])
})

test('there may be no releases at all', () => {
  expect(planPage([], { current: '1.0' })).toMatchObject({ full: [], newer: [], folded: [], fresh: false })
})

test('features are read with their pictures, and the rest of the notes is separate', () => {
  const body = `Before.

## What’s New
<!-- For the makers:
status : Pending
- **No feature** of ours
-->
- **Tables** Sort by any column.
  They keep their width.
  <!-- poster: ${BUCKET}/tables.png video: ${BUCKET}/tables.mp4 -->
  <!-- picture: ${BUCKET}/late.png -->
* **Quiet**
Not a feature

## Fixed
- **Not** a feature`
  const one = release('2.4', body)
  // The wait ends 24 hours after publishing, so 23 and 25 hours lie on either side of it.
  const at = (hours: number) => ({ mediaLocation: BUCKET, now: Date.parse(PUBLISHED) + hours * 3_600_000 })
  // The unindented comment supplies the status and is removed with the list item inside it. The
  // indented ones stay and are read as media of "Tables", where the first match wins and
  // `late.png` is ignored. The continuation line "They keep their width." isn't added to `line`.
  expect(whatsNewOf(one, at(23))).toEqual({
    waiting: true,
    features: [
      {
        title: 'Tables',
        line: 'Sort by any column.',
        media: { poster: `${BUCKET}/tables.png`, video: `${BUCKET}/tables.mp4` },
        version: '2.4',
      },
      { title: 'Quiet', line: '', version: '2.4' },
    ],
  })
  expect(whatsNewOf(one, at(25))?.waiting).toBe(false)
  expect(detailOf(one)).toBe('Before.\n\n## Fixed\n- **Not** a feature')
  // A section without any feature gives the same result as no section, so callers never get an
  // empty list.
  expect(whatsNewOf(release('1', '## What’s new\nNothing to list'), at(0))).toBeUndefined()
  expect(whatsNewOf(release('1', '## Fixed\n- **A** thing'), at(0))).toBeUndefined()
})

// Addresses are compared after parsing, which turns `%2e%2e` into a step up and so out of the
// folder. The folder is compared with its closing slash, which rules out `whats-new-too`. A video
// has to end in `.mp4`, and its poster has to be in the folder as well.
test.each([
  [`picture: ${BUCKET}/a.png`, BUCKET, true],
  [`picture: ${BUCKET}/a.png`, '', false],
  ['picture: https://media.example/other/a.png', BUCKET, false],
  [`picture: ${BUCKET}/%2e%2e/other/a.png`, BUCKET, false],
  ['picture: https://media.example/whats-new-too/a.png', BUCKET, false],
  [`poster: ${BUCKET}/a.png video: ${BUCKET}/a.webm`, BUCKET, false],
  [`poster: https://else.example/a.png video: ${BUCKET}/a.mp4`, BUCKET, false],
])('for "%s", media of "%s" are shown: %s', (named, location, isShown) => {
  expect(mediaOf(`  <!-- ${named} -->`, location) !== undefined).toBe(isShown)
})
