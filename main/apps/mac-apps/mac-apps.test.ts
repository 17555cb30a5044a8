/*
 * Checks where Mac apps are available, how a tool's file arguments are exchanged for readable
 * ones, and how the outcome of a call becomes a noted answer and a card. The platform, the file
 * check, the note and the card are all passed in, so none of these tests needs macOS to refuse
 * anything.
 */
import { expect, test, vi } from 'vitest'
import type { macosAppCard } from '../../agent-tools/asks/macos-cards.ts'
import type { noteMacAppAnswer } from '../../permissions/mac/macos-prompts.ts'
import { openAppsForTest } from '../records/apps.fixture.ts'
import { macosRefusalCard, withReadableFiles } from './calls.ts'
import { bundledMacAppHere, MAC_APPS } from '../../base/mac/mac-apps.ts'
import { MACOS_REFUSAL_META, type MacosRefusal } from './refusals.ts'

test('a Mac app is only available on a Mac, in a build with the necessary parts', () => {
  // The platform defaults to `darwin`, so the results don't depend on the computer that runs the
  // tests.
  const here = (platform = 'darwin') =>
    ['com.apple.mail', 'com.apple.iCal', 'com.apple.TextEdit'].map((id) => bundledMacAppHere(id, platform) !== undefined)
  openAppsForTest()
  expect(here()).toEqual([false, false, false])
  openAppsForTest({ macAppsServer: { command: 'server', args: [] } })
  // Mail needs only the server. Calendar stays out until the helper's path is set too, and
  // TextEdit stays out even then.
  expect(here()).toEqual([true, false, false])
  expect(here('linux')).toEqual([false, false, false])
  openAppsForTest({ macAppsServer: { command: 'server', args: [] }, macHelperBinPath: '/helper' })
  expect(here()).toEqual([true, true, false])
})

test('each file that a tool reads must be open to the chat', async () => {
  const tools = [{ name: 'send', files: ['attachments', 'letter'] }]
  // A readable file comes back under `/copies/`, which tells an exchanged argument from one that
  // was only passed through.
  const readable = async (named: string) => (named === 'closed' ? Promise.reject(new Error('Permission denied')) : `/copies/${named}`)
  // The 7 isn't a string, so it skips the check and keeps its place in the array. `subject` isn't
  // among the tool's `files`, so it stays as it is.
  const args = { attachments: ['a', 7, 'b'], letter: 'c', subject: 'd' }
  expect(await withReadableFiles(tools, 'send', args, readable)).toEqual({
    attachments: ['/copies/a', 7, '/copies/b'],
    letter: '/copies/c',
    subject: 'd',
  })
  // No tool here is called `read`, so no argument counts as a file.
  expect(await withReadableFiles(tools, 'read', args, readable)).toEqual(args)
  // One closed file fails the whole call, even though `a` is readable. The missing `letter` is
  // skipped.
  await expect(withReadableFiles(tools, 'send', { attachments: ['a', 'closed'] }, readable)).rejects.toThrow('Permission denied')
})

// The last two columns are the answers noted and the options given to each card. After a timeout
// nothing is noted, because the answer isn't known yet, and `[undefined]` means one card without
// options. A call that worked counts as allowed even if its metadata holds a refusal.
test.each<[string, { isError: boolean; reason?: MacosRefusal['reason'] | 'asleep' }, unknown[], unknown[]]>([
  ['worked', { isError: false, reason: 'denied' }, ['allowed'], []],
  ['failed by itself', { isError: true }, [], []],
  ['failed for a reason that nobody knows', { isError: true, reason: 'asleep' }, [], []],
  ['was refused by macOS', { isError: true, reason: 'denied' }, ['denied'], [{ known: 'denied' }]],
  ['waited for macOS', { isError: true, reason: 'timed-out' }, [], [undefined]],
])('a call that %s', async (_, { isError, reason }, notes, cards) => {
  const [app] = MAC_APPS
  const card = { askId: '1', message: 'Stop here.' }
  const note = vi.fn<typeof noteMacAppAnswer>()
  const raiseCard = vi.fn<typeof macosAppCard>(async () => card)
  // Without a reason `meta` is undefined, which must count as no refusal. The key `other` shows
  // that unrelated metadata doesn't hide one.
  const meta = reason && { other: 1, [MACOS_REFUSAL_META]: { bundleId: app!.bundleId, reason } }
  const raised = await macosRefusalCard({ app: app!, asker: {} as never, isError, meta }, { note, raiseCard })
  expect(raised).toEqual(cards.length ? card : undefined)
  expect(note.mock.calls.map(([, answer]) => answer)).toEqual(notes)
  expect(raiseCard.mock.calls.map(([, , options]) => options)).toEqual(cards)
})
