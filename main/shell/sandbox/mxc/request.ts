/** What the launcher opens to a program. It grants nothing else on the disk. */
export type MxcPolicy = {
  readwritePaths: string[]
  readonlyPaths: string[]
  /** Closed inside what the others open. */
  deniedPaths: string[]
  /** Folders whose names are told, and not what is in them. */
  enumeratePaths: string[]
}

type MxcProgram = { commandLine: string; cwd?: string | undefined; env: Record<string, string | undefined>; policy: MxcPolicy }

/** What the launcher is asked to start. The program's environment is exactly the given one. */
export function mxcRequest({ commandLine, cwd, env, policy }: MxcProgram) {
  const { enumeratePaths, ...filesystem } = policy
  return {
    version: '1.0.0',
    containment: 'processcontainer',
    // Otherwise it might change the rights on the person's own folders.
    fallback: { allowDaclMutation: false },
    filesystem,
    ...(enumeratePaths.length > 0 && { processContainer: { filesystem: { enumeratePaths } } }),
    network: { egress: { default: 'allow' }, ingress: { default: 'allow', hostLoopback: 'allow' } },
    process: {
      commandLine,
      ...(cwd !== undefined && { cwd }),
      env: Object.entries(env).flatMap(([name, value]) => (value === undefined ? [] : [`${name}=${value}`])),
      timeout: 0,
    },
    // No program that draws anything starts without it, and the app's own is one of them.
    ui: { disable: false },
  }
}

/** An argument as programs on Windows read it back from their command line. */
export function quoteWindowsArg(arg: string): string {
  if (arg === '') return '""'
  if (!/[\s"]/.test(arg)) return arg
  return `"${arg.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
}

/** `isVerbatim`: the arguments are quoted already, as the program wants them. */
export const windowsCommandLine = (program: string, args: readonly string[], isVerbatim = false): string =>
  [quoteWindowsArg(program), ...(isVerbatim ? args : args.map(quoteWindowsArg))].join(' ')
