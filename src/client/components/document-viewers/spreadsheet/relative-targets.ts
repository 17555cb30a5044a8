/**
 * One relationships part with its absolute targets made relative to the part that it belongs to. Some programs write them absolute, and
 * the viewer's component would miss each chart, picture and comment behind one.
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
  // The last segment is the part's own name, and no folder.
  const own = segments.slice(0, -1)
  const parting = own.findIndex((segment, index) => segment !== folder[index])
  const shared = parting < 0 ? Math.min(own.length, folder.length) : parting
  return [...folder.slice(shared).map(() => '..'), ...segments.slice(shared)].join('/')
}
