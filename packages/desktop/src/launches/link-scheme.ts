import { mkdir, rename, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'

type LinkSchemeOptions = {
  scheme: string
  appName: string
  command: string[]
  platform: NodeJS.Platform
  environment: Record<string, string | undefined>
  run: RunProgram
  logger: Logger
}

const TOOL_MS = 15_000

/** Makes the command the one that opens links of the scheme, for this person. Answers whether the system took it. */
export async function registerLinkScheme(options: LinkSchemeOptions): Promise<boolean> {
  const { run, logger, environment } = options
  const failed = (why: string) => {
    logger.warn(`Links of ${options.scheme}: are not opened by this app: ${why}`)
    return false
  }
  let steps: Step[]
  try {
    steps = await stepsOf(options)
  } catch (error) {
    // The person's folder for it is closed to them, or its disk is full.
    return failed(String(error))
  }
  for (const { program, args, isOptional } of steps) {
    const outcome = await run(program, args, { timeoutMs: TOOL_MS, env: environment })
    if (outcome.code !== 0 && !isOptional) return failed(`${program} failed ${outcome.stderr}`.trim())
  }
  return true
}

async function stepsOf(options: LinkSchemeOptions): Promise<Step[]> {
  if (options.platform === 'win32') return windowsSteps(options)
  return options.platform === 'darwin' ? macSteps(options) : linuxSteps(options)
}

type Step = { program: string; args: string[]; isOptional?: boolean }

async function linuxSteps({ scheme, appName, command, environment }: LinkSchemeOptions): Promise<Step[]> {
  const folder = path.join(environment.XDG_DATA_HOME || path.join(environment.HOME || homedir(), '.local/share'), 'applications')
  const id = `${scheme}.desktop`
  const entry = ['[Desktop Entry]', 'Type=Application', `Name=${appName}`, `Exec=${command.map(quoteForEntry).join(' ')} %u`]
  await mkdir(folder, { recursive: true })
  const file = path.join(folder, id)
  await writeFile(`${file}.new`, [...entry, 'Terminal=false', `MimeType=x-scheme-handler/${scheme};`, ''].join('\n'))
  await rename(`${file}.new`, file)
  return [
    { program: 'update-desktop-database', args: [folder], isOptional: true },
    { program: 'xdg-mime', args: ['default', id, `x-scheme-handler/${scheme}`] },
  ]
}

/** In quotes, where four characters are escaped; then as a value of the file, where each backslash is escaped again. */
const quoteForEntry = (text: string) =>
  `"${text
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`

/** The system hands links to app bundles alone, as events: a small one passes them on as an argument. */
function macSteps({ scheme, appName, command, environment }: LinkSchemeOptions): Step[] {
  const bundle = path.posix.join(environment.HOME || homedir(), `Applications/${appName} Links.app`)
  const [program, ...args] = command.map(quoteForAppleScript)
  const script = [
    'use framework "Foundation"',
    'on open location link',
    `current application's NSTask's launchedTaskWithLaunchPath:${program} arguments:{${[...args, 'link as text'].join(', ')}}`,
    'end open location',
  ]
  const types = JSON.stringify([{ CFBundleURLName: appName, CFBundleURLSchemes: [scheme] }])
  const services = '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister'
  return [
    { program: 'mkdir', args: ['-p', path.posix.dirname(bundle)] },
    { program: 'osacompile', args: ['-o', bundle, ...script.flatMap((line) => ['-e', line])] },
    { program: 'plutil', args: ['-replace', 'CFBundleURLTypes', '-json', types, `${bundle}/Contents/Info.plist`] },
    { program: services, args: ['-f', bundle] },
  ]
}

const quoteForAppleScript = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`

function windowsSteps({ scheme, appName, command }: LinkSchemeOptions): Step[] {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const set = (below: string, name: string[], value: string): Step => ({
    program: 'reg',
    args: ['add', key + below, ...name, '/t', 'REG_SZ', '/d', value, '/f'],
  })
  return [
    set('', ['/ve'], `URL:${appName}`),
    set('', ['/v', 'URL Protocol'], ''),
    set('\\shell\\open\\command', ['/ve'], [...command, '%1'].map((part) => `"${part}"`).join(' ')),
  ]
}
