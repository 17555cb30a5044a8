/** What happens to a page that only the page can tell. */
export type PageNews =
  | { kind: 'focus' }
  | { kind: 'blur' }
  /** Its window moved, changed its size or was minimised or brought back. */
  | { kind: 'moved' }
  /** The person followed a link out of the app. */
  | { kind: 'outside'; address: string }
  /** The person presses keys in the window's own page. */
  | { kind: 'typing' }
  /** The person presses something in it. */
  | { kind: 'press' }
  /** One of its guest elements tells something, as text. */
  | { kind: 'guest'; news: string }

/**
 * Runs in each page of a window before its scripts, apart from them. It is handed over as text: it may use nothing from
 * outside itself.
 */
export function watchPage(report: (news: string) => void, { guestNews }: { guestNews: string }) {
  const tell = (news: PageNews) => report(JSON.stringify(news))
  if (window !== window.top) return
  if (document.hasFocus()) tell({ kind: 'focus' })
  addEventListener('focus', () => tell({ kind: 'focus' }))
  addEventListener('blur', () => tell({ kind: 'blur' }))
  addEventListener(guestNews, (event) => event instanceof CustomEvent && tell({ kind: 'guest', news: String(event.detail) }))

  let typedAt = 0
  addEventListener(
    'keydown',
    ({ timeStamp }) => {
      if (timeStamp - typedAt < 100) return
      typedAt = timeStamp
      tell({ kind: 'typing' })
    },
    { capture: true, passive: true },
  )
  addEventListener('pointerdown', () => tell({ kind: 'press' }), { capture: true, passive: true })
  let place = ''
  // Dragging a window by its bar tells the page nothing; the pointer comes back to it afterwards.
  const look = () => {
    // The window's outer size may follow its inner one, and nothing tells of it.
    const now = [screenX, screenY, outerWidth, outerHeight, innerWidth, innerHeight, document.visibilityState].join()
    if (place && now !== place) tell({ kind: 'moved' })
    place = now
  }
  for (const name of ['load', 'resize', 'focus', 'blur', 'pointermove', 'visibilitychange']) addEventListener(name, look, { passive: true })
  // The first page of a window is watched only once it has loaded.
  if (document.readyState === 'complete') look()
  const keepLink = (event: MouseEvent) => {
    const link = event.composedPath().find((one): one is HTMLAnchorElement => one instanceof HTMLAnchorElement && one.href !== '')
    if (!link || event.defaultPrevented || event.button === 2 || link.download) return
    if (link.origin === location.origin && /^(?:_self|_parent|_top)?$/i.test(link.target)) return
    event.preventDefault()
    tell({ kind: 'outside', address: link.href })
  }
  addEventListener('click', keepLink)
  addEventListener('auxclick', keepLink)
}

/**
 * Pages open no windows of their own: what they would show there is a link that the person follows. Opened the browser's way, a
 * window would flash up before it is turned away, and one for the page's own data stops this page for ever. Handed over as text.
 */
export function openAsLinks() {
  window.open = (address = '', target) => {
    const link = document.createElement('a')
    // For a link, no name means this window; here it means a new one.
    Object.assign(link, { href: String(address), target: target || '_blank', hidden: true })
    document.documentElement.append(link)
    link.click()
    link.remove()
    return null
  }
}
