import type { Port, PortData } from '@tesselwick/desktop/types/bridge.ts'
import { alarms, type AlarmGate } from '@tesselwick/shared/alarm-gate.ts'
import { logger } from '../../base/logger.ts'

/** Only the start of a message is parsed, because it contains the call's path and kind. */
const HEAD_CHARS = 400
/** A single message above the first limit, or one procedure's messages in a minute above the second, delay everything else on the port. */
const LARGE_MESSAGE_BYTES = 5_000_000
const LARGE_MINUTE_BYTES = 20_000_000
const MINUTE_MS = 60_000

/** The beginning of a message in the procedures' protocol: the request's id, its kind, and for a call its address. */
const FRAME_HEAD = /^\{"i":"([^"]+)"(?:,"t":(\d+))?(?:,"p":\{(?:"u":"([^"?]*)|"e":"([^"]*)"))?/
const EVENT_STREAM = 'text/event-stream'

export type FrameHead = { id: string; type?: number; path?: string; event?: string; opensStream: boolean }

export function readFrameHead(data: unknown): FrameHead | undefined {
  const head = headOf(data)
  const [, id, type, address, event] = (head !== undefined && FRAME_HEAD.exec(head)) || []
  if (head === undefined || id === undefined) return undefined
  return {
    id,
    opensStream: type === undefined && head.includes(EVENT_STREAM),
    ...(type !== undefined && { type: Number(type) }),
    ...(address !== undefined && { path: address.replace(/^\/+/, '').replaceAll('/', '.') }),
    ...(event !== undefined && { event }),
  }
}

function headOf(data: unknown): string | undefined {
  if (typeof data === 'string') return data.slice(0, HEAD_CHARS)
  if (data instanceof ArrayBuffer) return new TextDecoder().decode(new Uint8Array(data, 0, Math.min(data.byteLength, HEAD_CHARS)))
  if (!ArrayBuffer.isView(data)) return undefined
  return new TextDecoder().decode(new Uint8Array(data.buffer, data.byteOffset, Math.min(data.byteLength, HEAD_CHARS)))
}

type MeterOptions = { warn?: (line: string) => void; now?: () => number; gate?: AlarmGate }

/** Warns about procedures that send too much data. */
export function createPayloadMeter(windowId: string, options: MeterOptions = {}) {
  const { warn = (line) => logger.scope('rpc').warn(line), now = Date.now, gate = alarms } = options
  /** Answers contain only their request's id, so remember its path. */
  const calls = new Map<string, string>()
  let minute = { began: now(), bytes: new Map<string, number>() }

  function count(path: string, bytes: number) {
    if (now() - minute.began >= MINUTE_MS) minute = { began: now(), bytes: new Map() }
    const total = (minute.bytes.get(path) ?? 0) + bytes
    minute.bytes.set(path, total)
    const line = (what: string, size: number) => `RPC payload: ${path} ${what} ${(size / 1e6).toFixed(1)} MB (window ${windowId})`
    if (bytes > LARGE_MESSAGE_BYTES) gate.raise(`rpc-payload:message:${path}`, () => line('sent one message of', bytes), warn)
    else if (total > LARGE_MINUTE_BYTES) gate.raise(`rpc-payload:minute:${path}`, () => line('sent within a minute', total), warn)
  }

  return {
    received(data: unknown) {
      const head = readFrameHead(data)
      if (!head) return
      if (head.path !== undefined) calls.set(head.id, head.path)
      count(calls.get(head.id) ?? 'unknown', sizeOf(data))
    },
    posted(data: unknown) {
      const head = readFrameHead(data)
      if (!head) return
      count(calls.get(head.id) ?? 'unknown', sizeOf(data))
      const isLast = !head.opensStream && head.event !== 'message'
      if (isLast) calls.delete(head.id)
    },
    closed: () => calls.clear(),
  }
}

/** Counts the data that passes through a port. Messages are sent first and counted afterwards, so they are neither delayed nor changed. */
export function meterRPCPayloads(port: Port, windowId: string, options: MeterOptions = {}) {
  const meter = createPayloadMeter(windowId, options)
  const counted = (work: () => void) => {
    try {
      work()
    } catch {
      // A failure to count must not affect the message.
    }
  }
  const send = port.send.bind(port)
  port.send = (data) => {
    send(data)
    counted(() => meter.posted(data))
  }
  port.addEventListener('message', ({ data }) => counted(() => meter.received(data)))
  port.addEventListener('close', meter.closed)
  return meter
}

function sizeOf(data: unknown): number {
  if (typeof data === 'string') return data.length
  return (data as Exclude<PortData, string | ArrayBufferView[]>).byteLength
}
