import type { Asker } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import { expect, test, vi } from 'vitest'
import { openAppsForTest } from '../records/apps.fixture.ts'
import { macosRefusalCard, withReadableFiles, type MacosAnswers, type MacosRefusal } from './calls.ts'
import { bundledMacAppHere, installMacApps, type MacApp } from './mac-apps.ts'

const mail: MacApp = {
  about: '',
  bundleId: 'test.mail',
  name: 'Mail',
  server: 'mail',
  through: 'script',
  tools: [{ name: 'send', description: '', args: [], files: ['attachments', 'letter'] }],
}

test('a Mac app is there only on a Mac, in a build that has what it takes', () => {
  installMacApps([mail, { ...mail, bundleId: 'test.calendar', through: 'helper' }])
  const here = (platform = 'darwin') =>
    ['test.mail', 'test.calendar', 'test.other'].map((id) => bundledMacAppHere(id, platform) !== undefined)
  openAppsForTest()
  expect(here()).toEqual([false, false, false])
  openAppsForTest({ macAppsServer: { command: 'server', args: [] } })
  expect(here()).toEqual([true, false, false])
  expect(here('linux')).toEqual([false, false, false])
  openAppsForTest({ macAppsServer: { command: 'server', args: [] }, macHelperBinPath: '/helper' })
  expect(here()).toEqual([true, true, false])
})

test('each file that a tool is to read is held to what the chat may read', async () => {
  const readable = async (named: string) => (named === 'closed' ? Promise.reject(new Error('Permission denied')) : `/copies/${named}`)
  const args = { attachments: ['a', 7, 'b'], letter: 'c', subject: 'd' }
  expect(await withReadableFiles(mail, 'send', args, readable)).toEqual({
    attachments: ['/copies/a', 7, '/copies/b'],
    letter: '/copies/c',
    subject: 'd',
  })
  expect(await withReadableFiles(mail, 'read', args, readable)).toEqual(args)
  await expect(withReadableFiles(mail, 'send', { attachments: ['a', 'closed'] }, readable)).rejects.toThrow('Permission denied')
})

test.each<[string, { isError: boolean; reason?: MacosRefusal['reason'] }, unknown[], unknown[]]>([
  ['worked', { isError: false, reason: 'denied' }, ['allowed'], []],
  ['failed by itself', { isError: true }, [], []],
  ['was refused by macOS', { isError: true, reason: 'denied' }, ['denied'], [{ known: 'denied' }]],
  ['waited for macOS', { isError: true, reason: 'timed-out' }, [], [{}]],
])('a call that %s', async (_, { isError, reason }, notes, cards) => {
  const card = { askId: '1', message: 'Stop here.' }
  const note = vi.fn<MacosAnswers['note']>()
  const raiseCard = vi.fn<MacosAnswers['raiseCard']>(async () => card)
  const refusalIn = () => reason && { bundleId: mail.bundleId, reason }
  const raised = await macosRefusalCard({ app: mail, asker: {} as Asker, isError, meta: {} }, { note, raiseCard, refusalIn })
  expect(raised).toEqual(cards.length ? card : undefined)
  expect(note.mock.calls.map(([, answer]) => answer)).toEqual(notes)
  expect(raiseCard.mock.calls.map(([, , options]) => options)).toEqual(cards)
})
