/*
 * Draws a team as one row of boxes, one box per member in array order, with a labelled arrow for
 * each edge whose two ends are members. All positions follow from a member's index through leftOf,
 * so boxes and arrows cannot drift apart. The arrows are painted first and the boxes over them, so
 * an arrow that skips a member passes behind that member's box.
 */
import { useId } from 'react';
import type { AgentTeam } from '@/lib/agent-teams.ts';
import { Card } from './parts.tsx';
import type { Member } from './use-team.ts';

/**
 * Sizes are in the units of the SVG's viewBox. The arrows run at the boxes' vertical centre, 62 +
 * 84 / 2 = 104.
 */
const BOX = { width: 210, height: 84, top: 62, padding: 16 };
const GAP = 68;
const MARGIN = 32;
const MIDDLE = BOX.top + BOX.height / 2;

/**
 * Gives the left edge of the box at a zero-based place: 32, 310 and 588 for the first three, a
 * step of 210 + 68.
 */
const leftOf = (place: number) => MARGIN + place * (BOX.width + GAP);

export function TeamFlowDiagram({ team, members }: { team: AgentTeam; members: Member[] }) {
  // A marker is referenced by an id that must be unique in the whole page, so each diagram gets
  // its own.
  const arrowId = useId();
  // leftOf(members.length) is where one more box would start, so the gap before it is taken off
  // and the right margin added. Two members give 588 - 68 + 32 = 552. One member would give 274
  // and none -4, so the minimum of 320 applies.
  const width = Math.max(320, leftOf(members.length) - GAP + MARGIN);
  return (
    <Card tabIndex={0} className="focus-ring overflow-x-auto p-0">
      <svg
        role="img"
        aria-label={`${team.name} のフロー図`}
        viewBox={`0 0 ${width} 170`}
        className="w-full min-w-[680px]"
      >
        <defs>
          <marker id={arrowId} markerWidth={10} markerHeight={8} refX={8} refY={4} orient="auto">
            <path d="M0 0 L10 4 L0 8 Z" className="fill-muted-foreground" />
          </marker>
        </defs>
        {team.edges.map(({ id, fromNodeId, toNodeId, label }) => {
          const from = members.findIndex((member) => member.id === fromNodeId);
          const to = members.findIndex((member) => member.id === toNodeId);
          // An edge that names a node outside the members has no place to start or end, so it is
          // left out.
          if (from < 0 || to < 0) return null;
          // From place 0 to place 1 this is 242 to 310. The line is drawn from 248 to 300, which
          // leaves room for the arrowhead before the box, and the label is centred at 276.
          const [start, end] = [leftOf(from) + BOX.width, leftOf(to)];
          return (
            <g key={id}>
              <path
                d={`M${start + 6} ${MIDDLE} H${end - 10}`}
                strokeWidth={1.5}
                markerEnd={`url(#${arrowId})`}
                className="stroke-muted-foreground"
              />
              <text
                x={(start + end) / 2}
                y={MIDDLE - 10}
                fontSize={10}
                textAnchor="middle"
                className="fill-muted-foreground"
              >
                {label}
              </text>
            </g>
          );
        })}
        {members.map(({ id, name, slug, role }, place) => (
          <g key={id} transform={`translate(${leftOf(place)} ${BOX.top})`}>
            <rect width={BOX.width} height={BOX.height} rx={14} className="fill-background stroke-border" />
            <foreignObject x={BOX.padding} width={BOX.width - 2 * BOX.padding} height={BOX.height}>
              <div className="flex h-full flex-col justify-center text-[10px] leading-[19px] *:truncate">
                <span className="text-[12px] font-semibold">{name}</span>
                <span className="text-muted-foreground">{slug}</span>
                <span className="text-accent-text">{role}</span>
              </div>
            </foreignObject>
          </g>
        ))}
      </svg>
    </Card>
  );
}
