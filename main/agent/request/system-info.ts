/*
 * Puts the facts about the user's computer into words for the model and works out the name of its
 * operating system. `getSystemInfoText` formats what it is handed, an environment and a start
 * time, and leaves out lines whose fact is absent. `osName` works separately: it reads a settings
 * file where the platform has one and otherwise relies on the kernel release. Its inputs default
 * to the running machine, so a caller can replace any of them.
 */
import os from 'node:os'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import type { Environment } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { ifThere } from '../../agent-tools/capabilities/abilities.ts'
import {
  contextDateKey,
  dayInWords,
  folderLines,
  platformGuidance,
  programChangesLine,
  temporaryFilesLine,
} from '../notes/texts/computer.ts'
import { line } from '../../base/turns/system-note.ts'

/** Describes the agent's network access. The sandbox restricts files, not connections. */
const networkText = (): string =>
  `The network is open to your shell and to the programs that you run in it.${ifThere('agent-browser', ' A site that needs the user to be signed in is opened with `agent-browser`.')}`

/** Describes the computer to a session. `startedAt` is when the session began. */
export function getSystemInfoText({
  environment,
  network = networkText(),
  startedAt,
}: {
  environment: Environment
  network?: string
  startedAt: Date
}): string {
  // `commands` has three meanings below: undefined adds no line, empty text says that the shell
  // has just the listed commands, and other text is printed as further commands.
  const { commands, computer = 'unknown', homeFolder, imageOptions, platform, timeZone } = environment
  const guidance = platformGuidance(platform)
  const folders = folderLines(environment)
  // Entries may be false, undefined or empty, and the `filter(Boolean)` at the end drops them, so
  // a missing fact leaves no blank line.
  const lines = [
    `The user's computer: ${line(computer)}. You run on it: their files and apps, and whatever you write for them to run, belong to it.${guidance ? ` ${guidance}` : ''}`,
    `Your shell: an emulated POSIX shell with GNU coreutils spellings, whatever the computer is: \`stat -c\`, \`date -d\` and \`sed -i\` without a backup suffix. The BSD forms (\`stat -f\`, \`date -r\`, \`sed -i ''\`) do not exist in it. ${network}`,
    homeFolder && `The user's home folder: \`${line(homeFolder)}\``,
    folders.length > 0 && ['Folders that your shell names by variables:', ...folders].join('\n'),
    temporaryFilesLine(environment),
    programChangesLine(environment),
    commands !== undefined &&
      (commands ? `Commands beyond the bash tool's list:\n${commands}` : 'Your shell has only the commands the bash tool lists.'),
    imageOptions !== undefined && `For \`generate_image\`: ${imageOptions}`,
    `Current date: ${dayInWords(contextDateKey(startedAt))} -- the day this session started. If it runs past midnight, you are told the new date on the turn it happens.`,
    `Time zone: ${timeZone ? `${line(timeZone)}, the computer's, which is a fair guide to where the user is` : 'unknown'}. This session started at ${clockTime(startedAt)}; \`date\` in the shell gives the time now.`,
  ]
  return `<system_info>\n${lines.filter(Boolean).join('\n').trim()}\n</system_info>`
}

function clockTime(at: Date): string {
  const [hours, minutes] = [at.getHours(), at.getMinutes()]
  // Hour 0 becomes 12 AM, 12 stays 12 PM and 13:07 becomes 1:07 PM, because a remainder of 0 is
  // replaced by 12. The hours are in the zone of the running process.
  return `${hours % 12 || 12}:${String(minutes).padStart(2, '0')} ${hours < 12 ? 'AM' : 'PM'}`
}

type System = { platform?: NodeJS.Platform; release?: string; read?: (file: string) => Promise<string> }

/** Returns the name of the operating system as its own settings show it. */
export async function osName({
  platform = process.platform,
  release = os.release(),
  read = async (file) => (await readWhole(file)).toString(),
}: System = {}): Promise<string> {
  // A failed read and a file without a match both give undefined, so each caller needs just one
  // fallback.
  const found = async (file: string, pattern: RegExp) => {
    try {
      return pattern.exec(await read(file))?.[1]
    } catch {
      // Systems without this file are named by their release.
      return undefined
    }
  }
  switch (platform) {
    case 'darwin': {
      const version = await found(
        '/System/Library/CoreServices/SystemVersion.plist',
        /<key>ProductVersion<\/key>\s*<string>([^<]+)<\/string>/,
      )
      return version ? `macOS ${version}` : `macOS (Darwin ${release})`
    }
    case 'win32':
      return windowsName(release)
    case 'linux': {
      // The `m` flag lets the key stand on any line. Quotes are optional and stay outside the
      // capture, so `PRETTY_NAME="Ubuntu 24.04 LTS"` gives `Ubuntu 24.04 LTS`.
      const name = await found('/etc/os-release', /^PRETTY_NAME=["']?(.*?)["']?$/m)
      return name ? `${name} (Linux ${release})` : `Linux ${release}`
    }
    default:
      return `${platform} ${release}`
  }
}

/** Windows 11 still reports release 10, so only the build number tells them apart. */
const FIRST_BUILD_OF_11 = 22_000

/**
 * Takes the build from the third part of the release: `10.0.26100` gives Windows 11, as 26100 is
 * at least 22,000, and `10.0.19045` gives Windows 10. A release without that part, such as `10.0`,
 * makes `build` NaN, and the name then goes without a build number.
 */
function windowsName(release: string): string {
  const build = Number(release.split('.')[2])
  const isNumber = Number.isInteger(build) && build > 0
  const [major] = release.split('.')
  const version = isNumber && build >= FIRST_BUILD_OF_11 ? '11' : major
  return isNumber ? `Windows ${version} (build ${build})` : `Windows ${version}`
}
