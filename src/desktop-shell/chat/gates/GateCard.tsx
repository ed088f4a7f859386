// Gate messages in the chat. Confirmations and permissions are answered in the decision card and
// only show their outcome here; plans and questions are answered in place.
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { type CardProps, parsePayload } from '../cards.ts';
import { GateLabel } from './GateLabel.tsx';
import type { ConfirmData, InputData, PermissionData, PlanData } from './gate-data.ts';
import { InputQuestion } from './InputQuestion.tsx';
import { Plan } from './Plan.tsx';

export function ConfirmCard({ data }: CardProps) {
  const confirm = parsePayload<ConfirmData>(data);
  return confirm ? <Outcome gateId={confirm.toolUseId} /> : <ParseError kind="confirm" />;
}

export function PermissionCard({ data }: CardProps) {
  const permission = parsePayload<PermissionData>(data);
  return permission ? (
    <Outcome gateId={permission.permissionId} />
  ) : (
    <ParseError kind="permission" />
  );
}

export function PlanCard({ data, messageId }: CardProps) {
  const plan = parsePayload<PlanData>(data);
  return plan ? <Plan plan={plan} messageId={messageId} /> : <ParseError kind="plan" />;
}

export function InputCard({ data, messageId }: CardProps) {
  const input = parsePayload<InputData>(data);
  return input ? (
    <InputQuestion input={input} messageId={messageId} />
  ) : (
    <ParseError kind="input" />
  );
}

const ParseError = ({ kind }: { kind: string }) => (
  <p className="text-danger-text">Failed to parse {kind} data</p>
);

function Outcome({ gateId }: { gateId: string }) {
  const label = useUIStore(({ respondedGates }) => respondedGates[gateId]);
  return label ? <GateLabel>{label}</GateLabel> : null;
}
