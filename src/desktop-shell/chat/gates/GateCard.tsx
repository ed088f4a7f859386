// What the agent has asked, in the course of the chat. A confirmation or permission is decided above
// the input, and the chat keeps only how; plans and questions stand in the chat themselves.
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { type CardProps, parsePayload } from '../cards.ts';
import { GateLabel } from './GateLabel.tsx';
import type { ConfirmData, InputData, PermissionData, PlanData } from './gate-data.ts';
import { InputQuestion } from './InputQuestion.tsx';
import { Plan } from './Plan.tsx';

export function ConfirmCard({ data }: CardProps) {
  const confirm = parsePayload<ConfirmData>(data);
  return confirm ? <Outcome gateId={confirm.toolUseId} /> : <Damaged kind="confirm" />;
}

export function PermissionCard({ data }: CardProps) {
  const permission = parsePayload<PermissionData>(data);
  return permission ? <Outcome gateId={permission.permissionId} /> : <Damaged kind="permission" />;
}

export function PlanCard({ data }: CardProps) {
  const plan = parsePayload<PlanData>(data);
  return plan ? <Plan plan={plan} /> : <Damaged kind="plan" />;
}

export function InputCard({ data }: CardProps) {
  const input = parsePayload<InputData>(data);
  return input ? <InputQuestion input={input} /> : <Damaged kind="input" />;
}

const Damaged = ({ kind }: { kind: string }) => (
  <p className="text-danger-text">Failed to parse {kind} data</p>
);

function Outcome({ gateId }: { gateId: string }) {
  const label = useUIStore(({ respondedGates }) => respondedGates[gateId]);
  return label ? <GateLabel>{label}</GateLabel> : null;
}
