/*
 * Opens a log, appends one message, then starts a hundred part appends and reports as JSON which
 * succeeded and how many failed.
 */
import { openLog } from '../write/open-log.ts'
import { headerOf, message, text } from '../chat-records.fixture.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { SessionId } from '../../ids/store-id.ts'

// Writes to a chat's log until the disk is full, and prints what was acknowledged.
const [dir, device, id] = process.argv.slice(2) as [string, DeviceId, SessionId]
const writer = await openLog({ dir, header: headerOf(device, id) })
const { message: own, ...rest } = message(id)
await writer.append({ ...rest, message: own })
const written: string[] = []
/**
 * The appends all start without waiting for one another. An index is recorded only after its own
 * append has resolved.
 */
const writes = Array.from({ length: 100 }, async (_, index) => {
  await writer.append(text(id, own.id, `${index} ${'x'.repeat(100)}`))
  written.push(String(index))
})
const failures = (await Promise.allSettled(writes)).filter(({ status }) => status === 'rejected')
process.stdout.write(JSON.stringify({ written, failures: failures.length }))
process.exit()
