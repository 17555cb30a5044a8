/** A page in the window's place. Until the window draws pages, its address can only come from an earlier launch. */
export const SiteView = ({ group: _group }: { group: string }) => (
  <div className="grid h-full place-items-center text-sm text-muted-foreground">This page is closed.</div>
)
