import type { Port, PortData } from '@tesselwick/desktop/types/bridge.ts'
import { alarms, type AlarmGate } from '@tesselwick/shared/alarm-gate.ts'
import { logger } from '../../base/logger.ts'

/** No more of a message than this is looked at: a call's path and kind stand at its start. */
const HEAD_CHARS = 400
/** One message of more than this, or a minute's messages of one procedure, holds up everything else on its port. */
const LARGE_MESSAGE_BYTES = 5_000_000
const LARGE_MINUTE_BYTES = 20_000_000
const MINUTE_MS = 60_000

/** How a message of the procedures' protocol begins: its request, its kind, and for a call its address. */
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

/** Warns of procedures that send too much. */
export function createPayloadMeter(windowId: string, options: MeterOptions = {}) {
  const { warn = (line) => logger.scope('rpc').warn(line), now = Date.now, gate = alarms } = options
  /** Answers name their request alone. */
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

/** Counts what flows over a port. Messages go first and are counted after, so the meter neither delays nor changes them. */
export function meterRPCPayloads(port: Port, windowId: string, options: MeterOptions = {}) {
  const meter = createPayloadMeter(windowId, options)
  const counted = (work: () => void) => {
    try {
      work()
    } catch {
      // A wrong count costs nobody a message.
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
