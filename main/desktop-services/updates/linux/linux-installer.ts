import { createHash } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import { open, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { canReplace, type Installer, type InstallerServices } from '../installer.ts'
import { StagedUpdateRejectedError } from '../port.ts'
import { startDetached } from '../start-detached.ts'
import { startDetachedInstall } from './install-script.ts'
import { waitForEndOf } from './wait-for-end.ts'

type LinuxServices = InstallerServices & {
  environment: NodeJS.ProcessEnv
  /** The command line with which this app was started, program first. */
  command: readonly string[]
  args: readonly string[]
  /** The folder from which the app starts. */
  startFolder: string
  run: RunProgram
  logger: Pick<Logger, 'info' | 'warn' | 'error'>
  guardedFolder?: string
}

/**
 * The installer for an AppImage or a Debian package, depending on how the app was installed. Undefined for other copies, which their owners
 * update.
 */
export async function linuxInstaller(services: LinuxServices): Promise<Installer | undefined> {
  const { environment, startFolder, run, logger, leave, command, args } = services
  const appImage = environment.APPIMAGE
  if (appImage) {
    if (!(await canReplace(appImage))) return undefined
    return {
      extension: '.AppImage',
      async install(file, sha512) {
        await replaceAppImage(appImage, file, sha512)
        await startDetached({
          ...restartCommand({
            argv: args,
            bash: existsSync('/bin/bash'),
            executable: appImage,
            pid: process.pid,
          }),
          cwd: '/',
        })
        leave()
      },
    }
  }
  const { code } = await run('dpkg-query', ['-S', startFolder], { timeoutMs: 10_000 })
  if (code !== 0) return undefined
  return {
    extension: '.deb',
    asksForPassword: true,
    async install(installer, sha512) {
      try {
        await startDetachedInstall({ ...services, command: [...command, ...args], installer, sha512 })
      } catch (error) {
        logger.error('Could not hand off the Linux install', error)
        throw new Error('Tesselwick could not start the installation of its update.', { cause: error })
      }
      leave()
    },
  }
}

/**
 * Copies the new file next to the old one, checks the copy as it is written, and then renames it over the old file. So a complete app is in
 * place at every moment.
 */
export async function replaceAppImage(appImage: string, file: string, sha512: string): Promise<void> {
  const copy = path.join(path.dirname(appImage), `.${path.basename(appImage)}.update`)
  const { mode } = await stat(appImage)
  await rm(copy, { force: true })
  try {
    const to = await open(copy, 'wx', mode | 0o100)
    try {
      const hash = createHash('sha512')
      for await (const piece of createReadStream(file, { highWaterMark: 1024 * 1024 })) {
        hash.update(piece as Buffer)
        await to.appendFile(piece as Buffer)
      }
      if (hash.digest('base64') !== sha512) throw new StagedUpdateRejectedError()
      await to.sync()
    } finally {
      await to.close()
    }
    await rename(copy, appImage)
  } catch (error) {
    await rm(copy, { force: true })
    throw error
  }
}

type Restart = {
  /** The process to wait for. */
  pid: number
  executable: string
  argv: readonly string[]
  /** Whether the shell can be bash. Only bash can also close the files that the old process had open. */
  bash: boolean
}

/** Closes the files that the shell inherited. Otherwise they would stay open for as long as the new app runs. */
const CLOSE_INHERITED = 'for at in /proc/$$/fd/*; do fd=${at##*/}; [ "$fd" -gt 2 ] && eval "exec $fd>&-"; done 2> /dev/null'
const WAIT_AND_START = `${waitForEndOf('"$0"')}; exec "$@"`

/** The command for a shell that starts the app again once its process has ended. */
export function restartCommand({ argv, bash, executable, pid }: Restart): { program: string; args: string[] } {
  const script = bash ? `${CLOSE_INHERITED}; ${WAIT_AND_START}` : WAIT_AND_START
  return { program: bash ? '/bin/bash' : '/bin/sh', args: ['-c', script, String(pid), executable, ...argv] }
}
