/** What the launcher opens to a program. Everything else on the disk stays closed. */
export type MxcPolicy = {
  readwritePaths: string[]
  readonlyPaths: string[]
  /** Closed places inside those that the other lists open. */
  deniedPaths: string[]
  /** Folders whose entries can be listed but not read. */
  enumeratePaths: string[]
}

type MxcProgram = { commandLine: string; cwd?: string | undefined; env: Record<string, string | undefined>; policy: MxcPolicy }

/** The request for the launcher. The program's environment is exactly the given one. */
export function mxcRequest({ commandLine, cwd, env, policy }: MxcProgram) {
  const { enumeratePaths, ...filesystem } = policy
  return {
    version: '1.0.0',
    containment: 'processcontainer',
    // Without this, the launcher might change the permissions of the person's own folders.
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
    // Programs that draw anything can't start without this, including the app's own.
    ui: { disable: false },
  }
}

/** Quotes an argument in the way that Windows programs parse their command line. */
export function quoteWindowsArg(arg: string): string {
  if (arg === '') return '""'
  if (!/[\s"]/.test(arg)) return arg
  return `"${arg.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
}

/** `isVerbatim` means that the arguments are already quoted for the program. */
export const windowsCommandLine = (program: string, args: readonly string[], isVerbatim = false): string =>
  [quoteWindowsArg(program), ...(isVerbatim ? args : args.map(quoteWindowsArg))].join(' ')
