import { createContext, useContext } from 'react'

export type LiveUser = { id: string; name: string; email?: string; image?: string }

type LiveUserRead = {
  /** Undefined while signed out. */
  data?: LiveUser
  /** The platform can't say at the moment. */
  isError?: boolean
  refetch: () => unknown
}

/** The signed-in person. The window's root provides the live record. */
export const LiveUserContext = createContext<LiveUserRead>({ refetch() {} })

export const useLiveUser = () => useContext(LiveUserContext)
