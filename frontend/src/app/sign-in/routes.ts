import type { ComponentType } from 'react'
import type { RouteObject } from 'react-router'

/** Somebody who only opens a local vault never loads these screens. */
function page<Module>(path: string, load: () => Promise<Module>, name: keyof Module): RouteObject {
  return {
    path,
    HydrateFallback: () => null,
    lazy: async () => ({ Component: (await load())[name] as ComponentType }),
  }
}

const codePages = () => import('./code-pages')
const vaultPages = () => import('./vault-pages')

export const signInRoutes = [
  page('auth/sign-in', () => import('./sign-in-page'), 'SignInPage'),
  page('auth/sign-up', () => import('./sign-up-page'), 'SignUpPage'),
  page('auth/backend', () => import('./server-page'), 'ServerPage'),
  page('auth/verify-email', codePages, 'VerifyEmailPage'),
  page('auth/verify-2fa', codePages, 'SecondFactorPage'),
  page('auth/forgot-password', codePages, 'ForgotPasswordPage'),
  page('auth/reset-password', codePages, 'ResetPasswordPage'),
  page('auth/terms', vaultPages, 'TermsPage'),
  page('auth/auto-unlock', vaultPages, 'AutoUnlockPage'),
  page('encryption-setup', vaultPages, 'EncryptionSetupPage'),
  page('recovery/generate', vaultPages, 'RecoveryKeyPage'),
  page('recovery/decrypt-vault', vaultPages, 'DecryptVaultPage'),
]
