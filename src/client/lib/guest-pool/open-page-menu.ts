import type { GuestNews } from '../../../../main/guests/guest-news.ts'
import { rpcClient } from '../../rpc/client.ts'
import { pooledGuest } from './pool.ts'

/** The person clicked into a page for its menu: says where in the window that is. */
export function openPageMenu({ targetId, ...news }: GuestNews): void {
  const pooled = pooledGuest(targetId)
  if (news.name !== 'menu' || !pooled) return
  const { element } = pooled.guest
  const { left, top, width } = element.getBoundingClientRect()
  const scale = (width / (element.offsetWidth || width)) * pooled.zoom
  const at = { x: left + news.event.x * scale, y: top + news.event.y * scale }
  void rpcClient.browser.openPageMenu.call({ targetId, at }).catch(() => {}) // The page went.
}
