import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { Choice, PlatformServices, PlatformSystem } from './platform.ts'
import { failed, PERSON_MS, TOOL_MS } from './platform.ts'

/** Fixed scripts in JavaScript. Their input is passed as an argument, never inserted into their text. */
const CHOOSE = `function run([given]) {
  const { method, options, at } = JSON.parse(given)
  const app = Application.currentApplication()
  app.includeStandardAdditions = true
  if (at) options.defaultLocation = Path(at)
  try {
    app.activate()
    return JSON.stringify([].concat(app[method](options)).map(String))
  } catch (error) {
    if (error.errorNumber === -128) return '[]'
    throw error
  }
}`
const NOTIFY = `function run([given]) {
  const { body, options } = JSON.parse(given)
  const app = Application.currentApplication()
  app.includeStandardAdditions = true
  app.displayNotification(body, options)
}`
const COPY_FILES = `function run([given]) {
  ObjC.import('AppKit')
  const board = $.NSPasteboard.generalPasteboard
  board.clearContents
  const files = $.NSMutableArray.alloc.init
  for (const path of JSON.parse(given)) files.addObject($.NSURL.fileURLWithPath(path))
  return JSON.stringify(board.writeObjects(files))
}`
/** The system's vertical coordinates start at the bottom of the main screen. */
const POINTER = `function run() {
  ObjC.import('AppKit')
  const { x, y } = $.NSEvent.mouseLocation
  return JSON.stringify({ x, y: $.NSScreen.screens.objectAtIndex(0).frame.size.height - y })
}`

export function createMacSystem({ run }: PlatformServices): PlatformSystem {
  async function script<Value>(what: string, text: string, given: unknown = null, timeoutMs = TOOL_MS): Promise<Result<Value>> {
    const outcome = await run('osascript', ['-l', 'JavaScript', '-e', text, JSON.stringify(given)], { timeoutMs })
    if (outcome.code !== 0) return failed(what, outcome)
    return ok(JSON.parse(outcome.stdout.trim() || 'null') as Value)
  }
  async function open(args: string[]): Promise<Result<void>> {
    const opened = await run('open', args, { timeoutMs: TOOL_MS, isPersons: true })
    return opened.code === 0 ? ok() : failed('This couldn’t be opened', opened)
  }

  return {
    choose: (choice) => script('The dialog couldn’t be shown', CHOOSE, dialogOf(choice), PERSON_MS),
    async notify({ title, body = '', silent }) {
      const options = { withTitle: title, ...(!silent && { soundName: 'default' }) }
      const shown = await script('The notification couldn’t be shown', NOTIFY, { body, options })
      // The system doesn't let scripts withdraw a notification or notice a click.
      return shown.ok ? ok({ withdraw() {} }) : shown
    },
    open: (what) => open('address' in what ? [what.address] : [...(what.app ? ['-a', what.app] : []), what.path]),
    reveal: (file) => open(['-R', file]),
    async copyFiles(paths) {
      const copied = await script<boolean>('The files couldn’t be copied', COPY_FILES, paths)
      if (!copied.ok) return copied
      return copied.value ? ok() : fail(new Error('The files couldn’t be copied.'))
    },
    async pointer() {
      const place = await script<{ x: number; y: number }>('The pointer could not be found', POINTER)
      return place.ok ? place.value : undefined
    },
    async idleSeconds() {
      const { stdout } = await run('ioreg', ['-c', 'IOHIDSystem', '-d', '4'], { timeoutMs: TOOL_MS })
      const [, nanoseconds] = /"HIDIdleTime" = (\d+)/.exec(stdout) ?? []
      return nanoseconds === undefined ? undefined : Number(nanoseconds) / 1e9
    },
  }
}

function dialogOf({ kind, title, startingAt, extensions, fileName }: Choice) {
  const method = { file: 'chooseFile', files: 'chooseFile', folder: 'chooseFolder', save: 'chooseFileName' }[kind]
  return {
    method,
    at: startingAt,
    options: {
      withPrompt: title,
      ...(kind === 'save' && { defaultName: fileName }),
      ...(method === 'chooseFile' && { ofType: extensions, multipleSelectionsAllowed: kind === 'files' }),
    },
  }
}
