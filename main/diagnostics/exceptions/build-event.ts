import { createHash, randomUUID } from 'node:crypto'
import { isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { normalize, serializeError, type SerializedError } from '@tesselwick/shared/serialize-error.ts'
import type { CaptureContext } from '../../base/capture-exception.ts'
import type { Breadcrumb, EventFrame, ExceptionEvent, LinkedException } from '../../../src/shared/problem-reports/exception-event.ts'
import { parseStack, type StackFrame } from './parse-stack.ts'
import { eventScrubber, type Scrubber } from './scrubber.ts'

/** A thrown value that another process has already serialized. */
export class ForwardedException {
  readonly serialized: SerializedError
  /** The process in which it was thrown: "renderer". */
  readonly #process: string

  constructor(serialized: SerializedError, process: string) {
    this.serialized = serialized
    this.#process = process
  }

  get process() {
    return this.#process
  }

  /** Checks for the private field, because `instanceof` would run code of a thrown proxy. */
  static is(value: unknown): value is ForwardedException {
    return typeof value === 'object' && value !== null && #process in value
  }
}

export type EventPaths = {
  home?: string
  /** The folder with the app's own code. */
  appRoot?: string
  /** The start of the addresses from which windows load the app's own code. */
  urlRoots?: string[]
}

export type EventOptions = {
  breadcrumbs: Breadcrumb[]
  context?: CaptureContext
  contexts: Record<string, unknown>
  defaultArea?: string
  now?: number
  paths: EventPaths
  process?: string
}

const IDENTIFIERS = [
  'chatId',
  'componentStack',
  'messageId',
  'modelId',
  'providerId',
  'rpcPath',
  'sessionId',
  'toolCallId',
  'toolName',
] as const

export function buildExceptionEvent(thrown: unknown, options: EventOptions): ExceptionEvent {
  const { context = {}, now = Date.now(), paths } = options
  const forwarded = ForwardedException.is(thrown) ? thrown : undefined
  const mechanism = context.mechanism ?? 'generic'
  const scrub = eventScrubber(paths.home)
  const exceptions = linkExceptions(forwarded?.serialized ?? serializeError(thrown), mechanism, paths, scrub)
  const identifiers = IDENTIFIERS.flatMap((key) => (context[key] === undefined ? [] : [[key, scrub.text(String(context[key]))]]))
  return {
    area: context.area ?? options.defaultArea ?? 'main',
    breadcrumbs: options.breadcrumbs.map((breadcrumb) => scrubBreadcrumb(breadcrumb, paths.home, scrub)),
    context: Object.fromEntries(identifiers),
    contexts: options.contexts,
    count: 1,
    ...(context.data !== undefined && { data: asFields(scrub.deep(normalize(context.data))) }),
    exceptions,
    fingerprint: fingerprintOf(exceptions),
    firstAt: now,
    lastAt: now,
    handled: context.handled ?? true,
    id: randomUUID().replaceAll('-', ''),
    level: context.level ?? 'error',
    mechanism,
    process: forwarded?.process ?? options.process ?? 'main',
    timestamp: now,
  }
}

/** The captured error and all errors linked to it, depth first and then reversed. */
function linkExceptions(captured: SerializedError, mechanism: string, paths: EventPaths, scrub: Scrubber): LinkedException[] {
  const found: LinkedException[] = []
  const visit = (error: SerializedError, from: { parentId?: number; source?: string; type: string }) => {
    const exceptionId = found.length
    const links = error.links ?? []
    const isGroup = links.some(({ source }) => source !== 'cause')
    found.push({
      ...(error.data && { data: asFields(scrub.deep(error.data, error.type)) }),
      frames: parseStack(error.stack ?? '').map((frame) => toFrame(frame, paths, scrub)),
      mechanism: { exceptionId, ...from, ...(error.synthetic && { synthetic: true as const }), ...(isGroup && { isGroup: true as const }) },
      rawStack: scrub.text(error.stack ?? ''),
      type: error.type,
      value: scrub.text(error.value),
    })
    for (const link of links) visit(link.error, { parentId: exceptionId, source: link.source, type: 'chained' })
  }
  visit(captured, { type: mechanism })
  return found.reverse()
}

function toFrame(frame: StackFrame, paths: EventPaths, scrub: Scrubber): EventFrame {
  const written = frame.filename ?? '<unknown>'
  // A window's address can contain the launch's secrets after its path.
  const file = written.includes('://') ? written.replace(/[?#].*$/, '') : written
  const place = appRelativePath(file, paths)
  const absPath = scrub.path(file)
  const module = packageName(place ?? file) ?? (place === undefined ? undefined : moduleName(place))
  // The app itself may be installed as a package, so only the path below its folder counts.
  const inApp = frame.inApp || (place !== undefined && frame.inApp !== undefined && packageName(place) === undefined)
  return {
    absPath,
    ...(frame.colno !== undefined && { colno: frame.colno }),
    filename: place === undefined ? absPath : `app:///${place}`,
    function: frame.function ?? '?',
    ...(frame.inApp !== undefined && { inApp }),
    ...(frame.lineno !== undefined && { lineno: frame.lineno }),
    ...(module !== undefined && { module }),
  }
}

/** The path of one of the app's own files, relative to its folder or address. Undefined for other files. */
function appRelativePath(file: string, { appRoot, urlRoots = [] }: EventPaths): string | undefined {
  const urlRoot = urlRoots.find((root) => file.startsWith(root))
  if (urlRoot !== undefined) return trimSlashes(file.slice(urlRoot.length).replace(/[?#].*$/, ''))
  if (!appRoot) return undefined
  return hostPathWithin(appRoot, file, isWindowsPath(appRoot) ? 'win32' : 'linux')?.slice(1)
}

const trimSlashes = (path: string) => path.replace(/^\/+|\/+$/g, '')

/** The innermost package that contains a file. */
function packageName(file: string): string | undefined {
  return /.*(?:^|[/\\])node_modules[/\\]((?:@[^/\\]+[/\\])?[^/\\]+)/.exec(file)?.[1].replaceAll('\\', '/')
}

/** The name of one of the app's own files, without its ending and without the hash that a bundler adds. */
function moduleName(place: string): string {
  const name = place.replace(/(?:\.[cm]?[jt]sx?)?(?::\d+){0,2}$/, '')
  const mark = /[-.]([\w-]{8})$/.exec(name)?.[1]
  return mark && /[A-Z\d]/.test(mark) ? name.slice(0, -9) : name
}

function asFields(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : { value }
}

/** The same breadcrumbs are part of many events, so each is cleaned only once. */
const scrubbed = new WeakMap<Breadcrumb, { home?: string; breadcrumb: Breadcrumb }>()

function scrubBreadcrumb(breadcrumb: Breadcrumb, home: string | undefined, scrub: Scrubber): Breadcrumb {
  const known = scrubbed.get(breadcrumb)
  if (known && known.home === home) return known.breadcrumb
  const data = breadcrumb.data && asFields(scrub.deep(normalize(breadcrumb.data)))
  const clean = { ...breadcrumb, message: scrub.text(breadcrumb.message), ...(data && { data }) }
  scrubbed.set(breadcrumb, { home, breadcrumb: clean })
  return clean
}

const FINGERPRINT_FRAMES = 5

/**
 * Identifies a problem across launches and builds: by the deepest error's type and the innermost calls in the app's own code. Line numbers
 * are left out. If none of the app's own calls are in the stack, the message without its numbers is used.
 */
function fingerprintOf(exceptions: LinkedException[]): string {
  const captured = exceptions.at(-1)
  const chain = causeChain(exceptions)
  const deepest = chain.at(-1) ?? captured
  const type = deepest?.type || 'Error'
  const own = chain
    .toReversed()
    .map((exception) => exception.frames.filter((frame) => frame.inApp))
    .find((frames) => frames.length > 0)
  const lines = own
    ? [
        type,
        ...own
          .slice(-FINGERPRINT_FRAMES)
          .reverse()
          .map((frame) => `${frame.module ?? frame.filename} ${frame.function}`),
      ]
    : [captured?.mechanism.type || 'generic', type, (deepest?.value ?? '').replace(/\d+/g, '#')]
  return sha256Hex(lines.join('\n')).slice(0, 32)
}

function sha256Hex(text: string): string {
  return createHash('sha256').update(text, 'utf8').digest('hex')
}

/** The captured error, its cause, the cause of that, and so on. */
function causeChain(exceptions: LinkedException[]) {
  const chain: LinkedException[] = []
  for (let next = exceptions.at(-1); next && !chain.includes(next);) {
    chain.push(next)
    const { exceptionId } = next.mechanism
    next = exceptions.find(({ mechanism }) => mechanism.parentId === exceptionId && mechanism.source === 'cause')
  }
  return chain
}
