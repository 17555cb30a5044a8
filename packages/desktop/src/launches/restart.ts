import { spawn } from 'node:child_process'

let next: { command: string[]; workingFolder: string } | undefined

/** Starts the command in the last moment of this process. The later call counts. */
export function restartOnExit(command: string[], workingFolder: string): void {
  if (!next) {
    process.on('exit', () => {
      if (!next) return
      const [program, ...args] = next.command
      // Starting is done when `spawn` answers; the new process waits until this one has let go of its place.
      spawn(program, args, { cwd: next.workingFolder, detached: true, stdio: 'ignore' }).on('error', () => {}).unref() // prettier-ignore
    })
  }
  next = { command, workingFolder }
}
