import { z } from 'zod'

/** Which implementation ran a command of a shell call, and how that ended. Equal runs share one row. */
export const CommandRunSchema = z.object({
  /** The command's name as the shell ran it, with aliases resolved. */
  name: z.string(),
  /**
   * `bundled`: a program that comes with the app.
   * `system`: a program of the computer that the app chose.
   * `path`: a program found on the PATH or called by its path.
   * `builtin`: a command of the interpreter itself.
   * `tesselwick`: a command of the app that runs without a process.
   */
  source: z.enum(['builtin', 'bundled', 'tesselwick', 'path', 'system']),
  /** The program's path, if a process ran. */
  program: z.string().optional(),
  /** The sandbox of the process. `none`: no sandbox was available. `skipped`: the call was meant to run outside one. */
  sandbox: z.enum(['bwrap', 'mxc', 'none', 'seatbelt', 'skipped']).optional(),
  /** Why the interpreter ran its own version of a command that the app usually routes to a program. */
  reason: z.enum(['builtin-args', 'no-bundled-program', 'no-system-program']).optional(),
  count: z.number(),
  /** How many runs failed. The exit status and the end of standard error are those of the last failure. */
  failed: z.number().optional(),
  exitCode: z.number().optional(),
  stderr: z.string().optional(),
})
export type CommandRun = z.infer<typeof CommandRunSchema>
