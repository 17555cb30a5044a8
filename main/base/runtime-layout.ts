import path from 'node:path'

/** Where the parts of the app's runtime folder lie. Pure arithmetic: makes and reads nothing. */
export function runtimeLayout(runtimeDir: string) {
  const at = (name: string) => path.join(runtimeDir, name)
  return {
    /** The app's own programs and stub programs, first on the PATH of programs. */
    bin: at('bin'),
    /** What no sandboxed program may change. */
    sandbox: at('sandbox'),
    python: at('python'),
    pythonBase: at('python-base'),
    environments: at('environments'),
    preload: at('preload'),
    office: at('office'),
    installCaches: at('install-caches'),
    buildCaches: at('build-caches'),
    buildConfig: at('build-config'),
    /** A copy of the skills that the app ships. */
    skills: at('skills'),
  }
}
