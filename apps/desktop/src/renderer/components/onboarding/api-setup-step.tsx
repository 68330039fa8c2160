import { Tabs, TabsContent, TabsList, TabsTrigger } from '@/components/ui/tabs.tsx';
import { ChoiceMark, OptionButton } from './option-button.tsx';
import { BackButton, ContinueButton, OutsideLink, StepFormLayout, StepNote } from './primitives.tsx';
import { type ApiSetupMethod, type ProviderSegment, SEGMENTS, SETUP_METHODS } from './setup-methods.ts';

interface APISetupStepProps {
  selectedMethod: ApiSetupMethod | null;
  onSelect: (method: ApiSetupMethod) => void;
  onContinue: () => void;
  onBack: () => void;
  initialSegment?: ProviderSegment;
}

export function APISetupStep(props: APISetupStepProps) {
  const { selectedMethod, onSelect, onContinue, onBack, initialSegment = 'anthropic' } = props;
  return (
    <StepFormLayout
      title="エージェントのセットアップ"
      description={
        <>
          AIエージェントの接続方法を選択してください。
          <br />
          後から追加することもできます。
        </>
      }
      actions={
        <>
          <BackButton onClick={onBack} />
          <ContinueButton disabled={!selectedMethod} onClick={onContinue} />
        </>
      }
    >
      <Tabs defaultValue={initialSegment}>
        <TabsList className="grid h-10 w-full grid-cols-3 bg-foreground/5">
          {SEGMENTS.map(({ id, label }) => (
            <TabsTrigger key={id} value={id}>
              {label}
            </TabsTrigger>
          ))}
        </TabsList>
        {SEGMENTS.map(({ id, description: [agent, ways], isBeta, help, links }) => (
          <TabsContent key={id} value={id} tabIndex={-1} className="mt-3">
            <StepNote>
              {agent}
              {isBeta && (
                <span className="rounded-sm bg-accent/12 px-1.5 py-px text-[10px] font-medium text-accent-text">
                  Beta
                </span>
              )}
              <br />
              {ways}
            </StepNote>
            <div className="my-3.5 text-center text-xs text-muted-foreground">
              <p>{help}</p>
              <p className="mt-1.5 flex justify-center gap-4">
                {links.map(([label, url]) => (
                  <OutsideLink key={url} href={url}>
                    {label}
                  </OutsideLink>
                ))}
              </p>
            </div>
            {/* This part is always as high as two cards, so that the step does not move when the tab changes. */}
            <div className="grid grid-rows-2 gap-2.5">
              {Object.values(SETUP_METHODS)
                .filter(({ segment }) => segment === id)
                .map(({ id: method, card }) => {
                  const isChosen = method === selectedMethod;
                  return (
                    <OptionButton
                      key={method}
                      {...card}
                      aria-pressed={isChosen}
                      isAccented={isChosen}
                      onClick={() => onSelect(method)}
                    >
                      <ChoiceMark isChosen={isChosen} />
                    </OptionButton>
                  );
                })}
            </div>
          </TabsContent>
        ))}
      </Tabs>
    </StepFormLayout>
  );
}
