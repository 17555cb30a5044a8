import { rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { shellQuoted } from '@tesselwick/shared/shell-quoted.ts'
import { startDetached } from '../start-detached.ts'
import { takeLog } from '../take-log.ts'
import { waitForEndOf } from './wait-for-end.ts'

const LOG_NAME = 'update-install.log'
/** Root's copy of the package. An install that was killed leaves it behind, and the next install or the app's removal deletes it. */
const COPY_NAME = 'tesselwick-update'
const GUARDED_FOLDER = '/var/cache'
/** What the package removes along with the app, as a pattern for the shell. */
export const LEFT_COPIES = `${GUARDED_FOLDER}/${COPY_NAME}.*`

type Places = { userDataDir: string; logger: Pick<Logger, 'info' | 'warn'> }

type DetachedInstall = Places & {
  /** The Debian package. `sha512` is its published digest, in base64. */
  installer: string
  sha512: string
  /** The command line with which this app was started, program first. */
  command: readonly string[]
  pid?: number
  environment?: NodeJS.ProcessEnv
  /** A folder that only root can write to. */
  guardedFolder?: string
}

/**
 * Installs a Debian package once the app has quit, by a script that keeps running, and then restarts the app. Throws if the script can't be
 * written or started.
 */
export async function startDetachedInstall(install: DetachedInstall): Promise<void> {
  const { userDataDir, logger, pid = process.pid, environment } = install
  const [script, log] = [path.join(userDataDir, `tesselwick-install-${pid}.sh`), path.join(userDataDir, LOG_NAME)]
  rmSync(script, { force: true })
  rmSync(log, { force: true })
  writeFileSync(script, installScript({ ...install, pid, log, script }), { flag: 'wx', mode: 0o700 })
  await startDetached({ program: '/bin/sh', args: [script], cwd: '/', env: environment })
  logger.info(`Handed the staged install to ${script}, logging to ${log}`)
}

/** Logs the result of an install by the previous run, which ended while no app was running. Reported only once. */
export function reportPreviousInstall({ userDataDir, logger }: Places): void {
  try {
    const text = takeLog(path.join(userDataDir, LOG_NAME))
    if (text) logger.info(`Previous update install:\n${text}`)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') logger.warn('Could not read the previous install log', error)
  }
}

/**
 * The command that root runs. Any program of the person's could change the package where it lies, even while they type their password, so
 * root first makes its own copy, then checks and installs that. A manipulated feed can't bring back an older version and its flaws. The
 * install may not remove other packages, and counts as successful only if the system then has this version.
 */
function rootCommand({ installer, sha512, guardedFolder = GUARDED_FOLDER }: DetachedInstall): string {
  const digest = Buffer.from(sha512, 'base64').toString('hex')
  return `umask 022
export DEBIAN_FRONTEND=noninteractive
find ${shellQuoted(guardedFolder)} -maxdepth 1 -name '${COPY_NAME}.*' -mmin +60 -exec rm -rf {} +
own=$(mktemp -d ${shellQuoted(`${guardedFolder}/${COPY_NAME}.XXXXXXXX`)}) || exit 73
trap 'rm -rf "$own"' EXIT
package="$own/update.deb"
cp -- ${shellQuoted(installer)} "$package" || exit 66
found=$(sha512sum < "$package")
if [ "\${found%% *}" != ${digest} ]; then
  echo "the package is not the one that was published"
  exit 65
fi
name=$(dpkg-deb -f "$package" Package) && version=$(dpkg-deb -f "$package" Version) || exit 65
if is=$(dpkg-query -W -f '\${db:Status-Status} \${Version}' "$name" 2> /dev/null) && [ "\${is% *}" = installed ] && dpkg --compare-versions "$version" lt "\${is#* }"; then
  echo "the package is $name $version, older than \${is#* }, which is installed"
  exit 65
fi
dpkg -i "$package" || apt-get install -f -y --no-remove
state=$(dpkg-query -W -f '\${db:Status-Status} \${Version}' "$name")
[ "$state" = "installed $version" ] || { echo "wanted $name $version, the system has: $state"; exit 70; }`
}

/**
 * The script to run after the app has quit. The shell reads all of it before running the first line, so nobody can change the script while
 * it waits. Root's shell is given by its full path, since the app's PATH begins with programs of its own.
 */
function installScript({ command, pid, log, script, ...install }: DetachedInstall & { pid: number; log: string; script: string }): string {
  const [own, root] = [shellQuoted(script), shellQuoted(rootCommand(install as DetachedInstall))]
  const relaunch = command.map(shellQuoted).join(' ')
  return `#!/bin/sh
install_update() {
  exec >> ${shellQuoted(log)} 2>&1
  echo "=== $(date -Is) install starting, args: $*"
  # The system ends what is left in the app's control group with it: a scope of its own goes on.
  if [ "$1" != --scoped ] && command -v systemd-run > /dev/null; then
    systemd-run --user --scope --collect --quiet -- ${own} --scoped && exit 0
    echo "systemd-run did not take, continuing in this process"
  fi
  echo "waiting for pid ${pid} to exit"
  ${waitForEndOf(String(pid))}
  root=${root}
  if command -v pkexec > /dev/null; then
    pkexec --disable-internal-agent /bin/sh -c "$root"
  else
    sudo -n /bin/sh -c "$root"
  fi
  echo "install exited $?"
  if ${isRunning(command)}; then
    echo "an instance is already running, not relaunching"
  else
    echo "relaunching"
    setsid ${relaunch} > /dev/null 2>&1 < /dev/null &
  fi
  echo "=== $(date -Is) finished"
  rm -f ${own}
}
install_update "$@"
exit
`
}

/**
 * A shell command that tells whether the app is running. If it was started through Node.js, its process is named after that, so it is
 * recognized by its main file.
 */
function isRunning(command: readonly string[]): string {
  const main = command.slice(1).find((part) => path.isAbsolute(part) && /\.[cm]?[jt]s$/.test(part))
  // The system stores only 15 characters of a process's name.
  if (main === undefined) return `pgrep -x -- ${shellQuoted(path.basename(command[0]).slice(0, 15))} > /dev/null`
  const pattern = main.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`)
  return `pgrep -u "$(id -u)" -f -- ${shellQuoted(pattern)} > /dev/null`
}
