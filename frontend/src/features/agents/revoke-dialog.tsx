import { callCommand } from '@/bridge'
import { ConfirmDialog } from '@/ui/confirm-dialog'

import { applyChange } from './store'

export const RevokeDialog = ({ id, name, onClose }: { id: string; name: string; onClose: () => void }) => (
  <ConfirmDialog
    title={
      <>
        Revoke the key of <bdi>{name}</bdi>?
      </>
    }
    description="The agent can no longer connect. Its questions are withdrawn, and its terminals become yours."
    action="Revoke key"
    onConfirm={() => applyChange(callCommand('agents_revoke_key', { id }))}
    onClose={onClose}
  />
)
