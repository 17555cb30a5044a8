// Runs when the app's own Python starts outside a virtual environment, where it has only the standard library.

export const BOOT_MODULE = 'tesselwick_start'

/** Explains a missing module. Otherwise an agent would try to install it into the Python that everybody shares. */
export const BOOT_SOURCE = `import sys

HINT = "Python has only its standard library here. Make an environment in this folder with \`uv venv\`, then add packages with \`uv pip install\`."
_show = sys.excepthook


def _explain(kind, error, trace):
    _show(kind, error, trace)
    if issubclass(kind, ModuleNotFoundError):
        print(HINT, file=sys.stderr)


if sys.prefix == sys.base_prefix:
    sys.excepthook = _explain
`

export const SITE_SOURCE = `import ${BOOT_MODULE}\n`
