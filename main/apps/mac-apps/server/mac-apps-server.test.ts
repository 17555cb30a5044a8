/*
 * Starts the servers of Calendar and Mail as separate processes and talks to them through the same
 * client and transport as the app. Calendar runs its normal main file with a replaced helper; Mail
 * runs a main file that takes a replaced osascript. The tests follow arguments down to those
 * programs and follow answers, failures and refusals back up. All files go to one temporary
 * folder, which is made when the module loads.
 */
import { existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { unwrap } from '@tesselwick/shared/result.ts'
import { expect, test } from 'vitest'
import { createLocalTransport } from '../../local-servers/transport.ts'
import { runWithTransport, type McpOperation } from '../../mcp/client.ts'
import { callMcpTool } from '../../mcp/operations.ts'
import { MAC_APPS_SERVER } from '../mac-apps.ts'
import { openAppsForTest } from '../../records/apps.fixture.ts'
import { macosRefusalIn } from '../refusals.ts'
import { RS, US } from '../tools/records.ts'
import { MAC_HELPER, OSASCRIPT, writeProgram } from './mac-programs.fixture.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'mac-apps-'))
openAppsForTest({ runtimeDir: folder })

/** Starts an app's server and sends it a request, both like the app does. */
async function withServer<Value>(server: string, env: Record<string, string>, operation: McpOperation<Value>, entry = MAC_APPS_SERVER) {
  // The server's name has to come last, since its main file reads only the last argument.
  const launch = { command: entry.command, args: [...entry.args, server], cwd: folder, env, reach: null }
  return unwrap(await runWithTransport(createLocalTransport(launch), operation))
}

test.skipIf(process.platform === 'win32')('Calendar’s server uses the helper, and reports the result of each call', async () => {
  // The helper writes its process id here in the "Endless" case. The path reaches it as the search
  // text.
  const pidFile = path.join(folder, 'pid')
  await withServer('apple-calendar', { TESSELWICK_MAC_HELPER: writeProgram(folder, 'helper.cjs', MAC_HELPER) }, async (client) => {
    const { tools } = await client.listTools()
    expect(tools.map(({ annotations, name }) => [name, annotations?.readOnlyHint])).toEqual([
      ['list_calendars', true],
      ['list_events', true],
      ['add_event', false],
    ])
    // Only start and title are required, and unknown fields are ruled out, so a misspelled one
    // can't pass unnoticed.
    expect(tools[2]?.inputSchema).toMatchObject({ required: ['start', 'title'], additionalProperties: false })

    const call = (name: string, args: object, signal?: AbortSignal) => callMcpTool(client, { name, args: { ...args } }, signal)
    // The helper also reports a color for this calendar. It is absent here because only the fields
    // of the schema may come through.
    const calendars = { calendars: [{ account: 'iCloud', name: 'Work', writable: true }] }
    expect(await call('list_calendars', {})).toEqual({
      isError: false,
      structured: calendars,
      text: JSON.stringify(calendars, undefined, 2),
    })
    // The helper answers with null as the start, so the sentence falls back to the words that the
    // agent gave.
    expect((await call('add_event', { start: 'tomorrow', title: 'Choir' })).text).toBe('Added "Choir" to Home at tomorrow.')
    // The helper returns its flags as the title. A value that begins with a dash and holds quotes
    // stays the value of --calendar. The flags come in the order of the tool's fields, not in that
    // of the call.
    expect((await call('list_events', { limit: 3, calendar: '-x "y"' })).structured).toMatchObject({
      events: [{ title: '--calendar -x "y" --limit 3' }],
    })

    // The helper ends with code 2 here, which is reported as a refusal by macOS, with the reason
    // in the result's metadata. Code 1, as in "Silent" below, is a plain failure.
    const refused = await call('list_events', { calendar: 'Private' })
    expect(refused).toMatchObject({ isError: true, text: 'macOS keeps Tesselwick out of calendars.' })
    expect(macosRefusalIn(refused.meta)).toEqual({ bundleId: 'com.apple.iCal', reason: 'denied' })

    // "Huge" prints 40,000 events with titles of 200 characters. That is 8,000,000 characters in
    // titles alone, above the limit of 4,194,304 bytes, so the whole answer is dropped.
    const words: Record<string, string> = {
      Silent: 'Calendar failed without saying why.',
      Odd: "Calendar's answer can't be read. If you asked for a change, see whether it was made before you try again.",
      Huge: 'the answer is too long to hand over. Ask for less of it.',
    }
    for (const [calendar, text] of Object.entries(words)) expect(await call('list_events', { calendar })).toEqual({ isError: true, text })

    const stop = new AbortController()
    const endless = call('list_events', { calendar: 'Endless', search: pidFile }, stop.signal)
    // Marks the promise as handled, so that a rejection before the check below isn't reported as
    // unhandled.
    endless.catch(() => {})
    const isRunning = () => {
      try {
        // Signal 0 stops nothing; it only tests whether the process exists, and throws if it
        // doesn't.
        return process.kill(Number(readFileSync(pidFile, 'utf8')), 0)
      } catch {
        return false
      }
    }
    // The abort must meet a helper that is already running, or the test would prove nothing about
    // ending it.
    while (!existsSync(pidFile) || !isRunning()) await sleep(10)
    stop.abort()
    await expect(endless).rejects.toThrow(/abort/i)
    // Passes only once the helper's process is gone. If the abort didn't reach it, the loop would
    // go on until the test times out.
    while (isRunning()) await sleep(10)
  })
})

test.skipIf(process.platform === 'win32')('Mail’s server passes text to its scripts unchanged', async () => {
  // One record of a message, its seven fields in the order in which messageOf takes them.
  const line = ['7', 'iCloud', 'INBOX', '2026-10-14T09:05:03', 'Ada <ada@a.test>', 'Choir', 'false'].join(US)
  // The keys are the queries searched for below, since the query is the first value of the search
  // script.
  const recorded = {
    '-e beep': { stdout: line + RS },
    nothing: {},
    refused: { code: 1, stderr: '0:25: execution error: Not authorized to send Apple events to Mail. (-1743)\n' },
  }
  const given = path.join(folder, 'given')
  const env = {
    TEST_GIVEN: given,
    TEST_OSASCRIPT: writeProgram(folder, 'osascript.cjs', OSASCRIPT),
    TEST_RECORDED: JSON.stringify(recorded),
  }
  const entry = { command: process.execPath, args: [path.join(import.meta.dirname, 'mac-apps-server.fixture.ts')] }
  await withServer(
    'apple-mail',
    env,
    async (client) => {
      // The account's name would close a string and start a command if it were pasted into a
      // script.
      const search = (query: string) => callMcpTool(client, { name: 'search_messages', args: { query, account: '"; beep' } })
      expect((await search('-e beep')).structured).toMatchObject({ messages: [{ id: '7', from: 'Ada <ada@a.test>', read: false }] })
      const { dash, script, values } = JSON.parse(readFileSync(given, 'utf8')) as { dash: string; script: string; values: string[] }
      // The values are query, account, mailbox and limit. The mailbox left out becomes an empty
      // string, so the limit keeps its position, and 25 is the default limit.
      expect([dash, values]).toEqual(['-', ['-e beep', '"; beep', '', '25']])
      expect(script).toMatch(/^on run argv$/m)
      // Both the query and the account contain "beep", so this shows that neither became part of
      // the script.
      expect(script).not.toContain('beep')
      // The program still prints a line break here, which must not be taken for a record.
      expect((await search('nothing')).structured).toEqual({ messages: [] })
      const refused = await search('refused')
      expect([refused.isError, macosRefusalIn(refused.meta)]).toEqual([true, { bundleId: 'com.apple.mail', reason: 'denied' }])
    },
    entry,
  )
})
