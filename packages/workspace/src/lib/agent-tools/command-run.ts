import { z } from 'zod'

/** Which implementation answered a command that a shell call ran, and what became of it. One row for equal runs. */
export const CommandRunSchema = z.object({
  /** As the shell dispatched it, after aliases. */
  name: z.string(),
  /**
   * `bundled`: a program that the app ships. `system`: one of the computer's that the app routes to.
   * `path`: one found on the PATH, or named by its path. `builtin`: the interpreter's own command.
   * `tesselwick`: a command of the app that is no process.
   */
  source: z.enum(['builtin', 'bundled', 'tesselwick', 'path', 'system']),
  /** The program's path, where a process ran. */
  program: z.string().optional(),
  /** What held the process: `none` where nothing could, `skipped` where the call was chosen to run outside. */
  sandbox: z.enum(['bwrap', 'mxc', 'none', 'seatbelt', 'skipped']).optional(),
  /** Why the interpreter answered a name that the app routes to a program. */
  reason: z.enum(['builtin-args', 'no-bundled-program', 'no-system-program']).optional(),
  count: z.number(),
  /** How many runs failed, with the last failure's status and the end of its standard error. */
  failed: z.number().optional(),
  exitCode: z.number().optional(),
  stderr: z.string().optional(),
})
export type CommandRun = z.infer<typeof CommandRunSchema>
