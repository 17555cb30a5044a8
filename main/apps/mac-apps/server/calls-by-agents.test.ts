/*
 * Checks the whole way of an agent's call to a Mac app: from dispatch, through the connected app
 * "mail" and its server in a process of its own, to a program that replaces osascript. That
 * program writes what it was given to a file and answers from a recorded table, so the test can
 * see both ends. The app has to be written, loaded and recorded as connected before the first
 * call.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { unwrap } from '@tesselwick/shared/result.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatRecords } from '@tesselwick/workspace/lib/records/write/chat-records.ts'
import { installChatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ChatAsks } from '../../../agent-tools/asks/chat-asks.ts'
import { dispatch } from '../../../agent-tools/capabilities/dispatch.ts'
import type { CallContext } from '../../../shell/contracts.ts'
import { appCapabilities } from '../../command/app-command.ts'
import { recordConnection } from '../../connections/standing.ts'
import { openAppsForTest } from '../../records/apps.fixture.ts'
import { loadApp } from '../../records/read-apps.ts'
import { writeApp } from '../../records/write-apps.ts'
import { createAppsConfig } from '../../stores/apps-config.ts'
import { openKeysForTest } from '../../../base/keys/key-protector.fixture.ts'
import { writeProgram, OSASCRIPT } from './mac-programs.fixture.ts'

// Skipped on Windows, because the replaced osascript is a script file started through its #! line.
test.skipIf(process.platform === 'win32')(
  'an agent’s mail can include files that the chat may read, and a refusal by macOS becomes a card',
  async () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'mac-calls-'))
    const given = path.join(folder, 'given')
    // The keys are the first value that a script gets: the mode "send" when composing, the query
    // when searching. An empty entry ends with code 0 and no output of its own.
    const recorded = { send: {}, 'not allowed': { code: 1, stderr: 'execution error: Not authorized to send Apple events. (-1743)' } }
    const { machineDir } = openKeysForTest()
    // The server's process reads TEST_OSASCRIPT to find the program; the program itself reads the
    // other two variables.
    openAppsForTest({
      apps: createAppsConfig(),
      macAppsServer: { command: process.execPath, args: [path.join(import.meta.dirname, 'mac-apps-server.fixture.ts')] },
      nodeExecEnv: {
        TEST_GIVEN: given,
        TEST_OSASCRIPT: writeProgram(folder, 'osascript.cjs', OSASCRIPT),
        TEST_RECORDED: JSON.stringify(recorded),
      },
      runtimeDir: folder,
      userDataDir: folder,
      workspaceMachineDir: machineDir,
    })
    const manifest = { type: 'mcp-local', package: 'apple-mail', runtime: 'bundled', auth: { kind: 'none' } } as const
    await writeApp({ slug: 'mail', name: 'Mail', guide: '', manifest })
    const { manifestHash } = unwrap(await loadApp('mail'))
    // Both hashes are the one that loadApp has just computed, so the manifest counts as approved
    // in its present form.
    recordConnection('mail', { status: 'connected', manifestHash, approvedManifestHash: manifestHash })
    const records = new ChatRecords({ app: '1', device: newDeviceId(), dirOf: (id) => path.join(folder, id) })
    installChatRecords(records)
    // No real ask is stored. The spy only keeps the calls, for the last check.
    const recordAsk = vi.spyOn(ChatAsks.prototype, 'recordAsk').mockResolvedValue('ask_1')
    onTestFinished(async () => {
      installChatRecords(undefined)
      await records.dispose()
    })

    const report = path.join(folder, 'report.txt')
    writeFileSync(report, 'Sums')
    // Decides what the chat may read: report.txt leads to the real file, and every other name is
    // refused.
    const readableFile = async (named: string) => (named === 'report.txt' ? report : Promise.reject(new Error('Permission denied')))
    const call = async (tool: string, args: object) => {
      const context = { asker: {}, modelWindow: async () => [], readableFile, role: 'chat', surface: 'cli' } as unknown as CallContext
      return dispatch('app.call', { app: 'mail', tool, args }, context, appCapabilities)
    }
    // Without a recipient the sentence ends after the subject.
    expect(await call('send_message', { attachments: ['report.txt'], subject: 'Sums' })).toMatchObject({
      output: { text: 'Mail is sending "Sums".' },
    })
    // The attachment's path is the last value handed to the script. Reading that file shows that
    // its contents arrived, whatever folder it now lies in.
    const { values } = JSON.parse(readFileSync(given, 'utf8')) as { values: string[] }
    expect(readFileSync(values.at(-1) ?? '', 'utf8')).toBe('Sums')
    expect(await call('send_message', { attachments: ['closed.txt'] })).toEqual({ error: { kind: 'failed', message: 'Permission denied' } })

    // The error text of macOS comes back as a card for the person instead of a plain failure.
    expect((await call('search_messages', { query: 'not allowed' })).error).toEqual({
      kind: 'card',
      message: expect.stringMatching(/^macOS itself keeps Tesselwick out of Mail, /),
    })
    // The list must match in length too, so the file that couldn't be read recorded no ask.
    expect(recordAsk.mock.calls).toMatchObject([[{ kind: 'app', target: 'Mail', extra: { status: 'macos-refused' } }]])
  },
)
