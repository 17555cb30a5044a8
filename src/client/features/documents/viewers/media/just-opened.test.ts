/*
 * Checks which files are read from a window's stored tabs, using a state that mixes shown
 * addresses with ones that mustn't count.
 */
import { expect, test } from 'vitest'
import { filesIn } from './just-opened.ts'

test('the files that a window’s tabs show are found in its stored state, but not those of earlier pages and closed tabs', () => {
  // Tab `a` has an encoded path that must come out decoded, and tab `b` names a folder but no
  // file.
  const strip = {
    recentlyClosed: [{ id: 'c', pathname: '/files?file=%2Fclosed.wav' }],
    tabs: [
      {
        history: { entries: ['/files?file=%2Fbefore.wav'], index: 0 },
        id: 'a',
        pathname: '/files?root=%2Fmusic&file=%2Fmusic%2Fan%20alto.wav',
      },
      { id: 'b', pathname: '/files?root=%2Fmusic' },
    ],
  }
  const group = { tabs: [{ href: '/files?file=%2Ffilm.webm', id: 'd', past: [{ href: '/files?file=%2Fpast.wav' }] }] }
  expect(filesIn({ window: { group, strip } })).toEqual(new Set(['/film.webm', '/music/an alto.wav']))
  // A window without stored state has no files.
  expect(filesIn(undefined)).toEqual(new Set())
})
