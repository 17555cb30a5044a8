import { existsSync } from 'node:fs'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { canReplace, type Installer, type InstallerServices } from '../installer.ts'

const TIMEOUT_MS = 300_000

type MacServices = Pick<InstallerServices, 'leave'> & {
  /** A file inside the running app's bundle. */
  ownFile: string
  run: RunProgram
}

/** The bundle that contains a file: the outermost folder whose name ends in `.app`. */
const bundleOf = (file: string): string | undefined => /^.*?\.app(?=\/)/.exec(file)?.[0]

/**
 * Replaces the running app's bundle. The new bundle must be complete and signed by the same developer. Undefined if the app doesn't run
 * from a bundle, or runs from the read-only location in which macOS opens apps that were never moved after their download.
 */
export async function macInstaller({ ownFile, run, leave }: MacServices): Promise<Installer | undefined> {
  const bundle = bundleOf(ownFile)
  if (bundle === undefined || bundle.includes('/AppTranslocation/') || !(await canReplace(bundle))) return undefined
  const folder = path.join(path.dirname(bundle), `.${path.basename(bundle)}.update`)
  let ready: string | undefined

  async function must(program: string, args: string[]) {
    const { code, stdout, stderr } = await run(program, args, { timeoutMs: TIMEOUT_MS })
    if (code !== 0) throw new Error(`${path.basename(program)}: ${stderr.trim() || `ended with ${code}`}`)
    return `${stdout}\n${stderr}`
  }
  async function verify(next: string) {
    const requirement = designatedRequirement(await must('/usr/bin/codesign', ['-d', '-r-', bundle!]))
    if (!requirement) throw new Error('This copy of the app is not signed, so nothing can tell whether its update is')
    await must('/usr/bin/codesign', ['--verify', '--deep', '--strict', `-R=${requirement}`, next])
  }
  return {
    extension: '.zip',
    async prepare(file) {
      ready = undefined
      await rm(folder, { recursive: true, force: true })
      await mkdir(folder, { recursive: true, mode: 0o700 })
      await must('/usr/bin/ditto', ['-x', '-k', file, folder])
      const name = (await readdir(folder)).find((entry) => entry.endsWith('.app'))
      if (!name) throw new Error('The update holds no app')
      await verify(path.join(folder, name))
      ready = path.join(folder, name)
    },
    async install() {
      if (!ready || !existsSync(ready)) throw new Error('Tesselwick is still getting the update ready. Try again in a moment.')
      // Check again, since other programs of the person's could change the bundle there.
      await verify(ready)
      const old = `${bundle}.old`
      await rm(old, { recursive: true, force: true })
      await rename(bundle, old)
      try {
        await rename(ready, bundle)
      } catch (error) {
        await rename(old, bundle)
        throw error
      }
      await rm(old, { recursive: true, force: true })
      leave({ restart: true })
    },
  }
}

/** The code signing requirement by which macOS recognizes later versions as the same app. */
const designatedRequirement = (told: string): string | undefined => /^(?:# )?designated => (.+)$/m.exec(told)?.[1]
