/*
 * Holds the state of the form that connects a provider, and the rules for when an error goes away.
 * Each action returns a new state. An error describes the values that were tried, so another
 * provider, key or address clears it together with the offer to skip the check.
 */
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import type { ConnectionField } from '../../../../../main/providers/configurations/connection-problem.ts'

export type AddProviderState = {
  selectedProviderType?: AIProviderType
  apiKey: string
  baseURL: string
  displayName: string
  errorMessage: string | null
  errorField?: ConnectionField
  /** Lets the person save without having the key checked. */
  allowBypass: boolean
  validationFailed: boolean
}

export type AddProviderAction =
  | { type: 'SELECT_PROVIDER'; providerType: AIProviderType; baseURL?: string; displayName?: string }
  | { type: 'SET_API_KEY' | 'SET_BASE_URL' | 'SET_DISPLAY_NAME'; value: string }
  | { type: 'SET_ERROR'; message: string; field?: ConnectionField; allowBypass: boolean; validationFailed: boolean }
  | { type: 'CLEAR_ERROR' }

/**
 * Spread after the old state to reset all four together. errorField is listed as undefined because
 * leaving it out would keep the old one.
 */
const NO_ERROR = { errorMessage: null, errorField: undefined, allowBypass: false, validationFailed: false }
export const EMPTY_FORM: AddProviderState = { apiKey: '', baseURL: '', displayName: '', ...NO_ERROR }

export function addProviderReducer(state: AddProviderState, action: AddProviderAction): AddProviderState {
  switch (action.type) {
    case 'SELECT_PROVIDER': {
      // An address or name that the action leaves out becomes empty, so the previous provider's
      // doesn't carry over. The key stays as it was typed.
      const { baseURL = '', displayName = '', providerType } = action
      return { ...state, ...NO_ERROR, selectedProviderType: providerType, baseURL, displayName }
    }
    case 'SET_API_KEY':
      return { ...state, ...NO_ERROR, apiKey: action.value }
    case 'SET_BASE_URL':
      return { ...state, ...NO_ERROR, baseURL: action.value }
    case 'SET_DISPLAY_NAME':
      // Leaves the error and the offer to skip the check in place, unlike the key and the address.
      return { ...state, displayName: action.value }
    case 'SET_ERROR': {
      const { allowBypass, field, message, validationFailed } = action
      return { ...state, errorMessage: message, errorField: field, allowBypass, validationFailed }
    }
    case 'CLEAR_ERROR':
      return { ...state, ...NO_ERROR }
    default:
      return state
  }
}
