/**
 * Makes the absolute targets in a relationships part relative to the part that it belongs to. Some programs write absolute ones, and the
 * viewer's component misses every chart, picture and comment behind those.
 */
export function relativeTargets(relsPath: string, xml: string): string {
  const folder = relsPath
    .replace(/_rels\/[^/]*$/, '')
    .split('/')
    .filter(Boolean)
  return xml.replaceAll(/<Relationship(?=[\s/>])[^>]*>/g, (tag) =>
    /\bTargetMode="External"/.test(tag)
      ? tag
      : tag.replace(/(\sTarget=")\/([^"]*)"/, (_, start: string, target: string) => `${start}${relativeTo(folder, target)}"`),
  )
}

function relativeTo(folder: readonly string[], target: string): string {
  const segments = target.split('/')
  // The last segment is the part's own name, not a folder.
  const own = segments.slice(0, -1)
  const parting = own.findIndex((segment, index) => segment !== folder[index])
  const shared = parting < 0 ? Math.min(own.length, folder.length) : parting
  return [...folder.slice(shared).map(() => '..'), ...segments.slice(shared)].join('/')
}
