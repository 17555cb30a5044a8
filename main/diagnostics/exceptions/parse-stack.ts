import { decodedSegment } from '../../../src/shared/screens/address.ts'

/** One call in a stack, as the engine wrote it. */
export type StackFrame = {
  filename?: string
  function?: string
  lineno?: number
  colno?: number
  /** Whether the call is in the app's own code. */
  inApp?: boolean
}

const STACK_FRAME_LIMIT = 50
const MAX_LINE_LENGTH = 1024
const UNKNOWN_FUNCTION = '?'

/** Parses a stack text into frames, with the oldest call first and the throwing one last. Returns none for other texts. */
export function parseStack(stack: string): StackFrame[] {
  const frames: StackFrame[] = []
  for (const written of stack.split('\n')) {
    const line = written.slice(0, MAX_LINE_LENGTH).trimEnd()
    const frame = parseStackLine(/^\s*\(error: (.*)\)$/.exec(line)?.[1] ?? line)
    if (frame) frames.push(frame)
    // The engine writes the throwing frame first, so this keeps the nearest ones.
    if (frames.length === STACK_FRAME_LIMIT) break
  }
  const thrower = frames[0]?.filename
  return frames.reverse().map((frame) => ({
    ...frame,
    ...(thrower !== undefined && { filename: frame.filename ?? thrower }),
    function: frame.function ?? UNKNOWN_FUNCTION,
  }))
}

/** Parses a line of a stack. Undefined if it isn't a frame. */
export function parseStackLine(line: string): StackFrame | undefined {
  const call = /^\s*at (.+)$/.exec(line)?.[1]
  if (call === undefined) return BARE_FILE.test(line) ? { filename: line } : undefined
  // The function and the location may both contain spaces and parentheses. The location's parenthesis comes after the function.
  const opening = call.indexOf(' (')
  const functionText = opening > 0 ? call.slice(0, opening) : undefined
  const location = opening > 0 ? call.slice(opening + 2).replace(/\)$/, '') : call.replace(/^async /, '')

  const data = /^data:([^;,]*)/.exec(location)
  if (data) return { filename: `<data:${data[1]}>`, ...(functionText !== undefined && { function: functionText }) }
  const place = /^(.+?):(\d+)(?::(\d+))?$/.exec(location)
  if (!place && /\s/.test(location)) return undefined

  const isNative = location === 'native'
  const file = isNative ? undefined : normalizeFile(place?.[1] ?? location)
  return {
    ...(file !== undefined && { filename: decodedSegment(file) }),
    function: functionName(functionText),
    ...(place && { lineno: Number(place[2]) }),
    ...(place?.[3] !== undefined && { colno: Number(place[3]) }),
    inApp: filenameIsInApp(file ?? '', isNative),
  }
}

/** Whether a file is the app's own code, not part of Node.js, the desktop or a package. */
export function filenameIsInApp(file: string, isNative = false): boolean {
  return !isNative && /^(?:\/|[A-Z]:|\.|[a-zA-Z][\w+.-]*:\/\/)/.test(file) && !/node_modules[/\\]/.test(file)
}

/** A script's path alone on a line, as the engine writes it above a syntax error. */
const BARE_FILE = /^\s*(?:\/|[A-Za-z]:[/\\]|file:\/\/)\S*\.[cm]?[jt]sx?(?::\d+){0,2}$/

function functionName(text: string | undefined): string {
  if (text === undefined) return UNKNOWN_FUNCTION
  let written = text
  let dot = text.lastIndexOf('.')
  // If there are two dots, the second belongs to the method's name.
  if (dot > 0 && text[dot - 1] === '.') dot--
  if (dot <= 0) return text === '<anonymous>' ? UNKNOWN_FUNCTION : text
  let owner = text.slice(0, dot)
  const method = text.slice(dot + 1)
  const module = owner.indexOf('.Module')
  if (module > 0) {
    written = text.slice(module + 1)
    owner = owner.slice(0, module)
  }
  return method === '<anonymous>' ? `${owner}.${UNKNOWN_FUNCTION}` : written
}

/** Converts file addresses to paths. Other addresses and paths are returned unchanged. */
function normalizeFile(file: string) {
  return file.replace(/^file:\/\/(?:\/(?=[A-Za-z]:))?/, '')
}
