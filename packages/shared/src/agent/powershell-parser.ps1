# Parses PowerShell code without running it, for the permission check in commands/powershell.ts. Reads the code as UTF-8
# from standard input, and writes one JSON object to standard output:
#   code    the code as it was read, so that the caller can compare it
#   errors  the messages of its syntax errors
#   nodes   every node of its syntax tree, each before its children:
#     type      the name of the node's class in PowerShell
#     text      the source
#     detail    additional information, see below; empty for most types
#     elements  the name and the arguments of a command, or the target of a redirection
# Works in Windows PowerShell 5.1 and in PowerShell 7.

$ErrorActionPreference = 'Stop'

function ConvertTo-Node($ast) {
    $node = @{ type = $ast.GetType().Name; text = $ast.Extent.Text }
    $node.detail = [string]$(switch ($node.type) {
        'ScriptBlockAst' {
            # Names the parts other than plain code. Some PowerShell versions lack some of these properties.
            $parts = 'UsingStatements', 'Attributes', 'ParamBlock', 'DynamicParamBlock', 'CleanBlock'
            ($parts | Where-Object { $ast.$_ }) -join ' '
        }
        'PipelineAst' { if ($ast.Background) { 'background' } }
        'PipelineChainAst' { if ($ast.Background) { 'background' } }
        'CommandAst' { $ast.InvocationOperator.ToString() }
        'CommandParameterAst' { $ast.ParameterName }
        'InvokeMemberExpressionAst' { $ast.Member.Value }
        'StringConstantExpressionAst' { $ast.Value }
    })
    switch ($node.type) {
        'CommandAst' { $node.elements = @(foreach ($element in $ast.CommandElements) { ConvertTo-Node $element }) }
        'FileRedirectionAst' { $node.elements = @(ConvertTo-Node $ast.Location) }
    }
    $node
}

$code = [System.IO.StreamReader]::new([Console]::OpenStandardInput()).ReadToEnd()
$answer = @{ code = $code; errors = @(); nodes = @() }

# PowerShell loads modules for these two keywords while it parses the code.
if ($code -match '(^|[\r\n;{(>])[\s`]*(using|configuration)\b') {
    $answer.errors = @("'$($Matches[2])' is not supported in Explore mode")
}
else {
    $tokens = $null
    $syntaxErrors = $null
    $tree = [System.Management.Automation.Language.Parser]::ParseInput($code, [ref]$tokens, [ref]$syntaxErrors)
    $answer.errors = @(foreach ($syntaxError in $syntaxErrors) { $syntaxError.Message })
    $answer.nodes = @(foreach ($ast in $tree.FindAll({ $true }, $true)) { ConvertTo-Node $ast })
}

# Written as bytes, because the console's encoding is not always UTF-8.
$bytes = [System.Text.Encoding]::UTF8.GetBytes(($answer | ConvertTo-Json -Depth 9 -Compress))
$output = [Console]::OpenStandardOutput()
$output.Write($bytes, 0, $bytes.Length)
$output.Flush()
