/*
 * Plants the same key in three kinds of records, namely exception events, the action log and a
 * month's file of requests, and then runs `cleanOnce` over them. It checks what the readers return
 * as well as the bytes on disk. A second run must change nothing, because the first one left a
 * mark.
 */
import { appendFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { activityFileOf } from '@tesselwick/workspace/lib/activity/requests/month-files.ts'
import { listActivity } from '@tesselwick/workspace/lib/activity/requests/read-activity.ts'
import { expect, test } from 'vitest'
import { captureServerException } from '../base/capture-exception.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { openActivity } from './activity/activity.fixture.ts'
import { cleanOnce } from './earlier-records.ts'
import { startExceptionCapture } from './exceptions/capture.ts'
import { flushExceptionStore, listExceptionEvents, storeExceptionEvent } from './exceptions/exception-store.ts'

const KEY = 'a1B2c3D4e5F6g7H8i9J0'
const TOLD = `Failed: aws configure set aws_secret_access_key ${KEY}`
const CLEAN = 'Failed: aws configure set aws_secret_access_key [secret removed]'

test('keys that earlier builds did not recognise are removed from their records, once', async () => {
  const { log, rootDir } = await openActivity()
  startExceptionCapture({ userDataDir: rootDir, app: { channel: 'stable', flavor: 'local', packaged: false, version: '1.2.3' } })
  const { deviceId, workspaceMachineDir } = getWorkspaceConfig()
  const at = new Date().toISOString()

  // Supplies a complete event, which is then stored again with the key in its text.
  captureServerException(new Error('to be told otherwise'))
  const event = listExceptionEvents().at(-1)!
  storeExceptionEvent({ ...event, exceptions: event.exceptions.map((each) => ({ ...each, value: TOLD })) })
  // Recording something first creates the day's file, which the next line looks up.
  log.record({ kind: 'screen', name: 'Files' })
  const [day] = readdirSync(path.join(rootDir, 'activity'))
  appendFileSync(path.join(rootDir, 'activity', day), `${JSON.stringify({ kind: 'error', message: TOLD, at })}\n`)
  const month = activityFileOf(rootDir, { device: deviceId, startedAt: Date.now() })
  mkdirSync(path.dirname(month), { recursive: true })
  const request = { id: '01MAVWRVQC0E2QH8Z58WNQHEVP', at, status: 'failed', kind: 'language', purpose: 'turn', error: TOLD }
  // The unfinished last line resembles a write that was interrupted. Cleaning must keep it as it
  // is.
  writeFileSync(month, `${JSON.stringify(request)}\nhalf a line`)
  // Shows that the key can be read before the cleaning, so its absence afterwards means something.
  expect((await listActivity({ limit: 9 })).map(({ error }) => error)).toEqual([TOLD])

  await cleanOnce(workspaceMachineDir)
  log.record({ kind: 'screen', name: 'Apps' })
  expect(listExceptionEvents().at(-1)?.exceptions[0].value).toBe(CLEAN)
  // The error was appended after "Files" but carries an earlier time, and is expected first.
  // "Apps" shows that the log can still be written after its file was cleaned.
  expect(await log.read({ since: 0 })).toMatchObject([{ message: CLEAN }, { name: 'Files' }, { name: 'Apps' }])
  expect((await listActivity({ limit: 9 })).map(({ error }) => error)).toEqual([CLEAN])
  expect(readFileSync(month, 'utf8')).toMatch(/\nhalf a line$/)
  flushExceptionStore()
  const files = readdirSync(rootDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  // Searches every file under the folder, whatever its kind. Latin-1 can decode any bytes, so
  // binary files don't get in the way.
  expect(files.filter((file) => readFileSync(path.join(file.parentPath, file.name), 'latin1').includes(KEY))).toEqual([])

  // A record written now isn't cleaned up again.
  appendFileSync(path.join(rootDir, 'activity', day), `${JSON.stringify({ kind: 'error', message: TOLD, at })}\n`)
  // The mark now holds the current `KNOWN_KEYS`, so this call returns before it reads any records.
  await cleanOnce(workspaceMachineDir)
  expect(await log.read({ since: 0 })).toContainEqual({ kind: 'error', message: TOLD, at })
})
