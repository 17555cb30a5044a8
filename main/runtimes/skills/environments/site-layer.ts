import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { FailureRecord } from '../../build-once.ts'
import { addToPythonPath } from '../../../shell/environment/script-modules/script-modules.ts'
import { buildEnvironment, environmentDir } from './environment.ts'

// Lets Python use the packages of a second environment after those of the one that it runs in.

const LAYER_VARIABLE = 'TESSELWICK_PYTHON_LAYER'

/** Python loads a module with this name at startup. */
const SITE_LAYER_FILE = 'sitecustomize.py'
const SITE_LAYER_SOURCE = `import os, site, sys

layer = os.environ.get("${LAYER_VARIABLE}")
if layer:
    libraries = ["Lib"] if os.name == "nt" else ["lib", "python%d.%d" % sys.version_info[:2]]
    site.addsitedir(os.path.join(layer, *libraries, "site-packages"))
`

const siteLayerDir = (): string => environmentDir(false, ['site layer', SITE_LAYER_SOURCE])

export const ensureSiteLayer = (): Promise<FailureRecord | undefined> =>
  buildEnvironment({
    target: siteLayerDir(),
    isUsable: (folder) => existsSync(path.join(folder, SITE_LAYER_FILE)),
    build: async (folder) => {
      await writeFile(path.join(folder, SITE_LAYER_FILE), SITE_LAYER_SOURCE)
      return undefined
    },
    currentTarget: async () => siteLayerDir(),
    registry: '',
  })

/** Variables to add to Python's environment so that it finds the layer's packages too. */
export const pythonLayerEnv = (layer: string, pythonPath: string | undefined): Record<string, string> => ({
  [LAYER_VARIABLE]: layer,
  PYTHONPATH: addToPythonPath(siteLayerDir(), pythonPath),
})
