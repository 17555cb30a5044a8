import { startProgram } from '@tesselwick/shared/processes/start-program.ts'

type Detached = { program: string; args: readonly string[]; cwd?: string; env?: NodeJS.ProcessEnv }

/** Starts a program that outlives the app. Throws if it doesn't start. */
export async function startDetached({ program, args, ...options }: Detached): Promise<void> {
  const child = startProgram(program, args, { ...options, detached: true, stdio: 'ignore' })
  await new Promise((resolve, reject) => child.once('spawn', resolve).once('error', reject))
  child.unref()
}
