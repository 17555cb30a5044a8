import { createContext } from 'react'

/** For a part of a document that looks as if it could be changed: says that it can't, as typing does. */
export const ShownOnlyContext = createContext<() => void>(() => undefined)
