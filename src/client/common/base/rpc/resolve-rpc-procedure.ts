type Callable = { call: (...given: unknown[]) => unknown }

/** Finds the procedure for a path such as "utils.displayProtocol", starting from the client or one of its namespaces. */
export function resolveRpcProcedure(root: unknown, path: string): Callable {
  const segments = path.split('.').filter(Boolean)
  if (!segments.length) throw new Error(`Invalid RPC path: "${path}"`)
  const found = segments.reduce<unknown>((node, segment) => {
    const next = isNode(node) ? node[segment] : undefined
    if (next === undefined) throw new Error(`Unknown RPC path segment "${segment}" in "${path}"`)
    return next
  }, root)
  if (!isNode(found) || typeof found.call !== 'function' || typeof found === 'function') {
    throw new Error(`"${path}" is not a callable RPC procedure`)
  }
  return found as Callable
}

const isNode = (value: unknown): value is Record<string, unknown> =>
  (typeof value === 'object' || typeof value === 'function') && value !== null
