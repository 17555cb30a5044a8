import { Outlet } from '@tanstack/react-router'

/** A screen that is a route of its own. */
export const RouteScreen = ({ href: _href }: { href: string }) => (
  <div className="h-full min-h-0">
    <Outlet />
  </div>
)
