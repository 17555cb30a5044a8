import { MacosRefused, ToolRefusal } from '../refusals.ts'
import type { ToolContext } from './define-tool.ts'

/** How many messages or notes a listing contains by default. */
export const DEFAULT_LIMIT = 25

/** Matches the end of osascript's output, where it says what stopped a script. */
const EXECUTION_ERROR = /execution error: ([^]*) \((-?\d+)\)\s*$/
/** The words that osascript puts before the app's own message. */
const APP_GOT_AN_ERROR = /^[^]*? got an error: /

/** Runs a script and returns what it printed. `errors` holds the messages for the error numbers that the script itself raises. */
export async function runScript(
  { app, backend, signal }: ToolContext,
  script: string,
  values: readonly string[],
  errors: Readonly<Record<number, string>> = {},
): Promise<string> {
  const { code, stderr, stdout } = await backend.script(script, values, signal)
  if (code === 0) return stdout.replace(/\r?\n$/, '')
  const said = stderr.trim()
  const [, message, number] = EXECUTION_ERROR.exec(said) ?? []
  if (message === undefined) throw new ToolRefusal(said || `${app.name} failed without saying why.`)
  throw refusalOf(Number(number), message, app.name, errors)
}

function refusalOf(number: number, message: string, app: string, errors: Readonly<Record<number, string>>): Error {
  const own = errors[number]
  if (own !== undefined) return new ToolRefusal(own)
  switch (number) {
    case -1743:
      return new MacosRefused('denied', `macOS keeps Tesselwick from controlling ${app}.`)
    case -1712:
      return new MacosRefused(
        'timed-out',
        `${app} took too long to answer. It may be busy or showing a dialog; try again, or ask the person to look at ${app}.`,
      )
    case -600:
    case -609:
      return new ToolRefusal(`${app} quit or couldn't be opened. Try again; if it fails again, ask the person to open ${app}.`)
    default:
      return new ToolRefusal(message.replace(APP_GOT_AN_ERROR, '').trim() || `${app} failed without saying why.`)
  }
}

const WALL_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d$/

/** Adds this computer's UTC offset at that time to a script's local time. */
export function localIso(text: string): string | null {
  if (!WALL_TIME.test(text)) return null
  const offset = -new Date(text).getTimezoneOffset()
  if (Number.isNaN(offset)) return null
  const minutes = Math.abs(Math.trunc(offset))
  const twoDigits = (part: number) => String(part).padStart(2, '0')
  return `${text}${offset < 0 ? '-' : '+'}${twoDigits(Math.floor(minutes / 60))}:${twoDigits(minutes % 60)}`
}
