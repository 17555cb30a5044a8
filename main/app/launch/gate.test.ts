/*
 * Checks what a launch does with requests in each of its three stages, using actions that only
 * record their name and arguments. Each table row is sent to a fresh launch per stage, and the
 * recorded calls must match in content and order. The last test goes through the desktop's events
 * instead, to show that a request made during boot is remembered until the windows open.
 */
import { expect, test } from 'vitest'
import { createMemoryLaunches } from '@tesselwick/desktop/memory/memory-launches.ts'
import { createLaunch, handleLaterLaunches, type LaunchRequest, type LaunchStage } from './gate.ts'

function startAt(stage: LaunchStage) {
  const did: unknown[] = []
  const note =
    (name: string) =>
    (...given: unknown[]) =>
      void did.push([name, ...given])
  const launch = createLaunch({
    refused: stage === 'refused',
    comeForward: note('comeForward'),
    focusRefusal: note('focusRefusal'),
    openLink: note('openLink'),
    openFiles: note('openFiles'),
    activate: note('activate'),
    log: note('log'),
    // `push` returns the new length, so this records the call and also reports that a window
    // opened.
    openNewWindow: () => did.push(['openNewWindow']) > 0,
    restoreWindows: note('restoreWindows'),
  })
  if (stage === 'open') launch.openWindows()
  // Opening the windows has already recorded `restoreWindows`, which would otherwise come before
  // the request's own calls.
  did.length = 0
  return { launch, did }
}

const again = (more: object = {}): LaunchRequest => ({ type: 'secondLaunch', newWindow: false, ...more })
const LATER = ['log', 'New Window during launch: boot opens the windows']

// A stage left out of a row must record nothing. While booting, `comeForward` only sets a flag, so
// it isn't recorded. Once a new window has opened, the request's link is dropped.
test.each<[LaunchRequest, Partial<Record<LaunchStage, unknown[]>>]>([
  [
    { type: 'link', url: 'u' },
    { booting: [['openLink', 'u']], open: [['openLink', 'u']] },
  ],
  [
    { type: 'files', paths: ['f'] },
    { booting: [['openFiles', ['f']]], open: [['openFiles', ['f']]] },
  ],
  [{ type: 'files', paths: [] }, {}],
  [{ type: 'activate' }, { open: [['activate']] }],
  [again(), { refused: [['focusRefusal']], open: [['comeForward']] }],
  [
    again({ url: 'u', files: ['f'] }),
    {
      refused: [['focusRefusal']],
      booting: [
        ['openLink', 'u'],
        ['openFiles', ['f']],
      ],
      open: [['comeForward'], ['openLink', 'u'], ['openFiles', ['f']]],
    },
  ],
  [again({ newWindow: true, url: 'u' }), { refused: [['focusRefusal']], booting: [LATER, ['openLink', 'u']], open: [['openNewWindow']] }],
])('%o is interpreted for this launch', async (request, expected) => {
  for (const stage of ['refused', 'booting', 'open'] as const) {
    const { launch, did } = startAt(stage)
    await launch.receive(request)
    expect([stage, did]).toEqual([stage, expected[stage] ?? []])
  }
})

test('the windows open once, and come to the front for a person who asked in the meantime', async () => {
  const { launch, did } = startAt('booting')
  const launches = createMemoryLaunches()
  handleLaterLaunches(launches, launch, { isLeaving: () => false, startAgain() {} })
  // Nothing is awaited here: without `newWindow`, the request reaches `comeForward` before any
  // `await`, so the flag is set by the time `openWindows` runs.
  launches.tell('activate', undefined)
  expect([did, launch.windowsMayOpen()]).toEqual([[], false])
  launch.openWindows()
  expect([did, launch.windowsMayOpen()]).toEqual([[['restoreWindows', { personAsked: true }]], true])
  expect(() => launch.openWindows()).toThrow('The windows cannot open from launch stage open')
})
