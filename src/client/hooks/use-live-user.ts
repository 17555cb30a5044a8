import { createContext, useContext } from 'react'

export type LiveUser = { id: string; name: string; image?: string }

/** The signed-in person, absent while signed out, and a way to ask again. The window's root provides the live record. */
export const LiveUserContext = createContext<{ data?: LiveUser; refetch: () => unknown }>({ refetch() {} })

export const useLiveUser = () => useContext(LiveUserContext)
