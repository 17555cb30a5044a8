import path from 'node:path'

/** Returns the paths within the app's runtime folder. Doesn't read or create anything. */
export function runtimeLayout(runtimeDir: string) {
  const at = (name: string) => path.join(runtimeDir, name)
  return {
    /** The app's own programs and stubs, which come first on the PATH. */
    bin: at('bin'),
    /** Files that no sandboxed program may change. */
    sandbox: at('sandbox'),
    uv: at('uv'),
    python: at('python'),
    pythonBase: at('python-base'),
    environments: at('environments'),
    preload: at('preload'),
    office: at('office'),
    installCaches: at('install-caches'),
    buildCaches: at('build-caches'),
    buildConfig: at('build-config'),
    /** A copy of the skills that ship with the app. */
    skills: at('skills'),
  }
}
